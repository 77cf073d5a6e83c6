/*
 * Adds `webviews` to the page-stack test app, which importing `./pages` starts.
 */
import { webviews } from '@/platform/webview'
import './pages'

Object.assign(window, { webviews })
