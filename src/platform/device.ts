/* Position, camera, microphone and other services of the phone. If the phone refuses or lacks a service, the functions
   return `undefined` or 'refused', or do nothing. Only `snap` throws an error: if the open camera gives no picture. */
import { toGcj02 } from './datum'
import { files } from './files'
import type { Camera, Device, PositionFix } from './types'
import { reloadObstacles } from './update'

type AddressService = (at: { longitude: number; latitude: number }) => Promise<PositionFix['address']>
let addressOf: AddressService = async () => undefined

/** Sets the service that finds the address of a position. The platform itself knows no back-end. */
export function setAddressService(service: AddressService) {
  addressOf = service
}

/**
 * How long to wait for a position if the phone does not answer. The browser's own timeout begins only after the user has
 * given the permission.
 */
const POSITION_TIMEOUT_MS = 30_000
/**
 * How long to wait if the user has not given the permission before. The user needs time to answer the question, and
 * browsers inside other apps may never ask it.
 */
const PERMISSION_TIMEOUT_MS = 60_000
const UNAVAILABLE = { code: 2 } as GeolocationPositionError
const UNANSWERED = { code: 3 } as GeolocationPositionError

/** Whether the phone has answered the latest request for a position, but not with a refusal. This needs the permission. */
let wasPositionAllowed = false
function requestPosition(options: PositionOptions, timeout = POSITION_TIMEOUT_MS) {
  return new Promise<GeolocationPosition | GeolocationPositionError>((done) => {
    setTimeout(() => done(UNANSWERED), timeout)
    const answer = (found: GeolocationPosition | GeolocationPositionError) => {
      wasPositionAllowed = 'coords' in found || found.code !== 1
      done(found)
    }
    if (navigator.geolocation) navigator.geolocation.getCurrentPosition(answer, answer, options)
    else done(UNAVAILABLE)
  })
}

/** Whether the user has given the permission. Some iPhones always say "prompt", so their answers count, too. */
export async function isPositionAllowed(): Promise<boolean> {
  const permission = await navigator.permissions?.query({ name: 'geolocation' }).catch(() => undefined)
  return permission?.state === 'granted' || wasPositionAllowed
}

/**
 * Gets the position from satellites. Indoors, where this fails, it gets the less exact position that the network
 * provides.
 */
async function getFix(permissionTimeout = PERMISSION_TIMEOUT_MS) {
  // The permission may have ended since the latest answer.
  wasPositionAllowed = false
  const isAllowed = await isPositionAllowed()
  const exact = await requestPosition(
    { enableHighAccuracy: true, timeout: 15_000, maximumAge: 5_000 },
    isAllowed ? POSITION_TIMEOUT_MS : permissionTimeout,
  )
  // Don't request a less exact position while the question for the permission is open: after a late answer, it would
  // arrive before the exact position.
  if ('coords' in exact || exact.code === 1 || (exact === UNANSWERED && !isAllowed)) return exact
  return requestPosition({ enableHighAccuracy: false, timeout: 10_000, maximumAge: 60_000 })
}

async function openStream(constraints: MediaStreamConstraints) {
  try {
    return await navigator.mediaDevices.getUserMedia(constraints)
  } catch {
    return undefined // the device is missing, used by another app, or not permitted
  }
}

const stopTracks = (s: MediaStream | undefined) => s?.getTracks().forEach((track) => track.stop())

/**
 * How long to wait for the first picture of a camera. Some phones open a camera that another app is using, but then
 * send no picture.
 */
const FIRST_PICTURE_TIMEOUT_MS = 15_000

async function camera(el: HTMLElement, facing: 'user' | 'environment'): Promise<Camera | undefined> {
  const open = (to: typeof facing) =>
    openStream({ video: { facingMode: to, width: { ideal: 1280 }, height: { ideal: 720 } } })
  let stream = await open(facing)
  if (!stream) return undefined

  const video = document.createElement('video')
  video.muted = true
  video.playsInline = true
  video.autoplay = true
  video.style.cssText = 'width:100%;height:100%;object-fit:cover;display:block'
  let stopped = false
  let flipping = false
  const show = () => {
    video.srcObject = stream ?? null
    // Users expect to see themselves as in a mirror. The photo itself is not mirrored.
    video.style.transform = facing === 'user' ? 'scaleX(-1)' : ''
    void video.play().catch(() => {})
  }
  show()
  el.append(video)
  const stop = () => {
    stopped = true
    stopTracks(stream)
    video.srcObject = null
    video.remove()
  }
  const hasPicture = await new Promise<boolean>((done) => {
    video.onloadeddata = () => done(true)
    setTimeout(() => done(false), FIRST_PICTURE_TIMEOUT_MS)
  })
  if (!hasPicture) return void stop()

  return {
    get facing() {
      return facing
    },
    async flip() {
      if (stopped || flipping) return
      flipping = true
      stopTracks(stream) // many phones open only one camera at a time
      const other = facing === 'user' ? 'environment' : 'user'
      stream = await open(other)
      if (stream) facing = other
      else stream = await open(facing)
      flipping = false
      if (stopped) stopTracks(stream)
      else show()
    },
    async snap() {
      const ready = () => !flipping && video.readyState >= video.HAVE_CURRENT_DATA
      for (let i = 0; i < 100 && !stopped && !ready(); i++) await new Promise((soon) => setTimeout(soon, 50))
      if (stopped || !ready()) throw new Error('The camera gives no picture')
      const canvas = document.createElement('canvas')
      canvas.width = video.videoWidth
      canvas.height = video.videoHeight
      canvas.getContext('2d')!.drawImage(video, 0, 0)
      const blob = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/jpeg', 0.92))
      if (!blob) throw new Error('No picture came from the camera')
      return files.write(`tmp/${Date.now()}.jpg`, blob)
    },
    stop,
  }
}

const SOUND_FORMATS = [
  { type: 'audio/mp4', ext: 'm4a' },
  { type: 'audio/webm', ext: 'webm' },
]

async function record(maxSeconds: number): ReturnType<Device['record']> {
  const stream = await openStream({ audio: true })
  if (!stream) return undefined
  const format = SOUND_FORMATS.find((s) => MediaRecorder.isTypeSupported(s.type)) ?? SOUND_FORMATS[1]!
  const recorder = new MediaRecorder(stream, { mimeType: format.type })
  const parts: Blob[] = []
  recorder.ondataavailable = (e) => parts.push(e.data)
  const finished = new Promise<void>((done) => (recorder.onstop = () => done()))
  recorder.start()
  const stop = () => {
    if (recorder.state !== 'inactive') recorder.stop()
    stopTracks(stream)
  }
  const limit = setTimeout(stop, maxSeconds * 1000)
  return {
    async stop() {
      clearTimeout(limit)
      stop()
      await finished
      return files.write(`tmp/${Date.now()}.${format.ext}`, new Blob(parts, { type: format.type }))
    },
  }
}

async function requestPermission(what: 'camera' | 'microphone' | 'location') {
  if (what === 'location') {
    const answer = await requestPosition({ timeout: 10_000, maximumAge: Infinity })
    return 'coords' in answer || answer.code !== 1 ? 'granted' : 'refused'
  }
  const state = await navigator.permissions?.query({ name: what as PermissionName }).catch(() => undefined)
  if (state?.state === 'granted') return 'granted'
  const stream = await openStream(what === 'camera' ? { video: true } : { audio: true })
  stopTracks(stream)
  return stream ? 'granted' : 'refused'
}

/**
 * Keeps the screen on during long work, which a reload of the app must not end either. The phone lets the screen turn off
 * again whenever the app is covered, so request this each time the app is visible. Returns a function that ends both.
 */
function awake() {
  let lock: WakeLockSentinel | undefined
  let released = false
  const requestLock = async () => {
    if (document.visibilityState !== 'visible') return
    const newLock = await navigator.wakeLock?.request('screen').catch(() => undefined)
    if (released) void newLock?.release()
    else lock = newLock
  }
  document.addEventListener('visibilitychange', requestLock)
  void requestLock()
  const isRunning = () => !released
  reloadObstacles.add(isRunning)
  return () => {
    released = true
    reloadObstacles.delete(isRunning)
    document.removeEventListener('visibilitychange', requestLock)
    void lock?.release()
  }
}

/**
 * Keeps the screen upright. This works only in the installed app; in a browser tab the screen still rotates. Returns a
 * function that lets the screen rotate again.
 */
function lockPortrait() {
  const orientation = screen.orientation as (ScreenOrientation & { lock?(to: string): Promise<void> }) | undefined
  orientation?.lock?.('portrait').catch(() => {})
  return () => {
    try {
      orientation?.unlock()
    } catch {
      // the orientation was never locked
    }
  }
}

function openLink(link: string) {
  const a = document.createElement('a')
  a.href = link
  a.click()
}

export const device: Device = {
  async locate({ datum, address, permissionTimeout }) {
    const fix = await getFix(permissionTimeout)
    if (!('coords' in fix)) return undefined
    const { longitude, latitude, accuracy } = fix.coords
    const [x, y] = datum === 'gcj02' ? toGcj02(longitude, latitude) : [longitude, latitude]
    const addressParts = address ? await device.addressOf({ longitude, latitude }) : undefined
    return { longitude: x, latitude: y, accuracy, ...(addressParts && { address: addressParts }) }
  },
  addressOf: (at) => addressOf(at).catch(() => undefined),
  camera,
  record,
  requestPermission,
  awake,
  lockPortrait,
  call(phone) {
    const number = phone.replace(/[^\d+*#]/g, '')
    if (number) openLink(`tel:${number.replace(/#/g, '%23')}`)
  },
  navigate({ longitude, latitude, name }) {
    openLink(`geo:${latitude},${longitude}?q=${latitude},${longitude}(${encodeURIComponent(name)})`)
  },
}
