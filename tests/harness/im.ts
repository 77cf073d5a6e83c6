/* Exposes the messaging session to the browser tests. */
import Im, { endMessaging, imClient } from '@/common/script/Im'
import { apiRequest } from '@/common/script/request'
import { bus } from '@/platform/bus'

document.head.append(Object.assign(document.createElement('base'), { href: new URL('../../', location.href).href }))
apiRequest.initRequest()
const heard: string[] = []
// One event can carry several messages in `e.data`, so their texts are spread into `heard` one by
// one, in the order in which the event lists them.
bus.on('onMessageReceived', (e) => heard.push(...e.data.map((m: { payload: { text: string } }) => m.payload.text)))
Object.assign(window, { im: { Im, endMessaging, imClient, heard } })
