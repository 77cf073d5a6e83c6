import type { Component, Plugin } from 'vue'
import { startWebPage } from '@/map/frame'
import { storeUser } from '@/map/pages/pageSetup'
import { storage } from '@/platform/storage'
import type { FrameWithBridge } from '@/platform/types'

const sections = import.meta.glob<{ default: Component; scripts?: Plugin[] }>('./*.vue')
const { section } = (window.frameElement as FrameWithBridge).bridge!.self.extras
storeUser(storage.get('userInfo') || undefined)
Object.assign(window, { heard: [] })
const { default: page, scripts } = await sections[`./${section}.vue`]!()
startWebPage(page, scripts)
