/** Settings of the deployment; read-only. */
export interface SystemConfig {
  /** Base address of both back-ends, ending in "/". */
  baseUrl: string
  /** Media file server, without a closing "/". */
  mediaUrl: string
  /** Where stored files are downloaded, ending in "/". */
  mediaDown: string
  /** Object store of uploaded files, and the host name under which stored addresses may know it. */
  miniOUrl: string
  miniourl: string
  /** "dev" writes to the console. */
  mode: string
  /** 16 characters: key and initialisation vector of the cipher shared with the back-ends. */
  cipherKey: string
}

export declare const systemConfig: Readonly<SystemConfig>
