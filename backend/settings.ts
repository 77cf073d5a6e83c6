/* Settings that the stand-in hands to the client; a deployment serves a file of the same form. */

/** What client and server must share. Demo values, for this machine only. */
export const shared = {
  gdToken: `Basic ${Buffer.from('qelvora-app:demo1').toString('base64')}`,
  cipherKey: 'qelvora-demo-key',
  XYD: '1100000000000000001',
  KPYD: '1100000000000000002',
  roleId: '1100000000000000003',
  rootRegionCode: '51',
  nisjbrhc: 'HZRD0001',
  flowDataKey: 'demo-flow-data-key-0123456789-0123456789-0123456789-01234567'.slice(0, 60),
  tileKey: '0123456789abcdef0123456789abcdef',
}

/** Addresses are relative: the client takes them on the origin it was loaded from. */
export const settings = {
  ...shared,
  sdkappid: 1400000001,
  baseUrl: '/',
  sideUrl: '/',
  mediaUrl: '/media',
  mediaDown: '/mediadown/',
  miniOUrl: '/mediaminio/',
  miniourl: '/mediaminio/',
  mediaId: shared.nisjbrhc,
  nodeID: '7f3c1c52-6a55-4a0e-9a5e-6d3a2f0b9c11',
  zgrdsqId: '0d8f7a34-51cf-4f4c-8a43-0c1f9d0f6a01',
  tzzyqkId: '0d8f7a34-51cf-4f4c-8a43-0c1f9d0f6a02',
  mode: 'prod',
  department: '',
  /** Base maps and overlays, public tiles, and the point on which maps open. */
  tileServer: '/',
  publicTileServer: '/tiles/DataServer',
  mapCenter: [103.65, 31.0],
  /** Names of places, and the messaging service with its signatures. */
  addressService: '/api/address',
  messagingUrl: '/im',
  signatureUrl: '/api/im/signature',
}
