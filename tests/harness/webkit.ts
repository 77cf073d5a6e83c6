/*
 * The components of the local web pages. Opened by a test, this file is the app, and `window.show(name, extras)` opens
 * a section in a frame. In that frame this file is the web page, and `window.heard` lists the events of its components.
 */
if (window === window.top) void import('./webkit/app')
else void import('./webkit/page')

export {}
