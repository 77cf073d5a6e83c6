/*
 * Turns the frame into a local web page that shows one component of this folder. The extras of the
 * frame's bridge name the component. The user and `heard` are set before its module loads, so its
 * code can rely on both.
 */
import type { Component, Plugin } from 'vue'
import { startWebPage } from '@/map/frame'
import { storeUserAndToken } from '@/map/pages/pageSetup'
import { storage } from '@/platform/storage'
import type { FrameWithBridge } from '@/platform/types'

const sections = import.meta.glob<{ default: Component; plugins?: Plugin[] }>('./*.vue')
const { section } = (window.frameElement as FrameWithBridge).bridge!.self.extras
storeUserAndToken(storage.get('userInfo') || undefined)
Object.assign(window, { heard: [] })
const { default: page, plugins } = await sections[`./${section}.vue`]!()
startWebPage(page, plugins)
