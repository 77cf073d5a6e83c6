/*
 * The components of the local web pages, in a web page of the app. Opened by itself this file is the app around it: tests
 * open a section through `window.show(name, extras)`. A section tells what it heard in `window.heard`.
 */
if (window === window.top) void import('./webkit/app')
else void import('./webkit/page')

export {}
