/*
 * Test page for the components of local web pages. This file runs twice. In the window of the test it is the app, and
 * `window.show(section, extras)` opens a section in a frame. In the frame it is the local web page, and `window.heard`
 * lists the events of the components.
 */
if (window === window.top) void import('./webkit/app')
else void import('./webkit/page')

export {}
