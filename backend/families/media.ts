/* The media server. Normally the app uploads a file, then saves the record, and then assigns the file to the record.
   But if the record is already saved, the app can upload and assign the file in one call. */
import { randomUUID } from 'node:crypto'
import { basename, extname } from 'node:path'
import {
  apiResult,
  hazardRefusal,
  hazardResult,
  requireHazardUser,
  requireTrainingUser,
  createFileResponse,
} from '../reply'
import { settings } from '../settings'
import type { Rec } from '../store'
import type { Answer, Call, Family, Handler, Upload } from '../types'

/** Groups of attachments on the hazard side, in the order in which they are shown. */
const nodes = [
  { nodeID: '2f5d3c04-1a3e-4c0c-9a0f-3f2c8d5b7a01', nodeName: '现场照片' },
  { nodeID: '2f5d3c04-1a3e-4c0c-9a0f-3f2c8d5b7a02', nodeName: '视频' },
  { nodeID: '2f5d3c04-1a3e-4c0c-9a0f-3f2c8d5b7a03', nodeName: '录音' },
  { nodeID: '2f5d3c04-1a3e-4c0c-9a0f-3f2c8d5b7a04', nodeName: '附件' },
]
/** This many milliseconds after its upload, a file counts as converted (`isComplete`). */
const conversionTime = 1000

const media: Family = (server) => {
  const files = () => server.store.rows('mediaFile')
  const assignments = () => server.store.rows('mediaBinding')
  /**
   * Returns response 401 if the call has no valid token, otherwise `undefined`. Tokens of the hazard side and of the
   * training side are both valid.
   */
  const refused = (c: Call): Answer | undefined => (c.account ? undefined : { status: 401, json: '未登录' })

  const view = (file: Rec, assignment?: Rec) => ({
    nodeid: file.node,
    filename: file.name,
    bussinessGuid: assignment?.guid ?? file.guid,
    fileinfoguid: file.guid,
    isComplete: Date.now() - file.at >= conversionTime ? 1 : 0,
    // Like the real server, return the path of the file on the server's disk. The app derives the file's URL from it.
    originalFileAddress: `D:\\store\\${file.path.replaceAll('/', '\\')}`,
    transformationFileAddress: `D:\\store\\${file.path.replaceAll('/', '\\')}`,
  })

  function keep(file: Upload, name: string, node: string): string {
    const guid = randomUUID()
    const path = `media/2024/${node.slice(-4) || 'file'}/${guid}${extname(name).toLowerCase()}`
    files().push({ guid, name, node, path, type: file.type, data: file.data, at: Date.now() })
    return guid
  }
  /**
   * Assigns files to records. Ignores a file that is already assigned to the record, because the client sends each list
   * in two requests.
   */
  function assign(list: Rec[]) {
    for (const { nodeid, moduleid, belongobjectid, fileinfoguid } of list) {
      const file = files().find((f) => f.guid === fileinfoguid)
      if (!file || !belongobjectid) continue
      const existing = assignments().find((b) => b.file === file.guid && b.owner === belongobjectid)
      if (!existing)
        assignments().push({
          guid: assignments().some((b) => b.guid === file.guid) ? randomUUID() : file.guid,
          file: file.guid,
          owner: belongobjectid,
          node: nodeid || file.node,
          module: moduleid || settings.nisjbrhc,
        })
    }
  }
  function remove(key: string): boolean {
    const dropped = server.store.drop('mediaBinding', 'guid', key)
    // The key can also identify a file. If this file is not assigned to any record now, delete the file itself.
    const loose = assignments().some((b) => b.file === key) ? 0 : server.store.drop('mediaFile', 'guid', key)
    return dropped + loose > 0
  }

  server.on('POST', '/media/api/Fileimageinfo/UplodaFile', (c) => {
    const file = c.uploads.find((f) => f.field === 'file')
    if (!c.account) return refused(c)!
    if (!file?.data.length) return { status: 400, json: '文件为空' }
    return { json: [keep(file, c.query('FileName') || file.name, c.query('Nodeid'))] }
  })

  // Stores a file and assigns it to a saved record in one call. Used for reports, monitoring points and files that were
  // stored offline.
  const report: Handler = (c) => {
    requireHazardUser(c)
    const [file] = c.uploads
    const owner = c.query('Guid')
    if (!file?.data.length || !owner) return hazardRefusal('文件为空')
    const fileinfoguid = keep(file, c.query('_fileName') || file.name, c.query('_typeCode'))
    assign([{ moduleid: c.query('_moduleId'), belongobjectid: owner, fileinfoguid }])
    return hazardResult(fileinfoguid)
  }
  server.on('POST', '/api/TBL_YJZH_DANGECASEINFOApi/ReportMultimedia', report)
  server.on('POST', '/api/MultimediaApi/ReportMultimedia', report)

  server.on('GET', '/api/TBL_YJZH_DANGECASEINFOApi/GetImagePath', (c) => {
    requireHazardUser(c)
    const assigned = assignments().filter((b) => b.owner === c.query('guid'))
    return hazardResult(
      assigned.map((b) => {
        const { path } = files().find((f) => f.guid === b.file)!
        return ['mediadown/' + path, b.guid, extname(path).slice(1)].join(';')
      }),
    )
  })

  // Browsers request pictures without a token, so this URL needs none. Its random part can't be guessed.
  server.on('GET', '/mediadown/*', (c) => {
    const file = files().find((f) => f.path === c.param.rest)
    if (!file) return { status: 404, raw: '' }
    return createFileResponse(file as Rec & Upload)
  })

  server.on(
    'GET',
    '/media/api/Fileimageinfo/GetNodeANDFilebyMark',
    (c) =>
      refused(c) ?? {
        json: {
          fileNodeDTOs: nodes,
          fileBussinessDTOs: !c.query('belongID')
            ? []
            : assignments()
                .filter((b) => b.owner === c.query('belongID'))
                .map((b) => ({
                  ...view(
                    files().find((f) => f.guid === b.file)!,
                    b,
                  ),
                  nodeid: b.node,
                })),
        },
      },
  )
  server.on('GET', '/media/api/FileNode/getChildNodeByMark', (c) => refused(c) ?? { json: nodes })
  server.on('GET', '/media/api/Fileimageinfo/GetByKey', (c) => {
    const file = files().find((f) => f.guid === c.query('fileGuid'))
    return refused(c) ?? (file ? { json: view(file) } : { status: 404, json: '文件不存在' })
  })
  server.on('GET', '/media/api/Fileimageinfo/GetAddress', (c) => {
    const file = files().find((f) => f.guid === c.query('guid'))
    if (!c.account || !file) return refused(c) ?? { status: 404, json: '文件不存在' }
    return { json: { originalFileAddress: `${c.origin}/mediadown/${file.path}` } }
  })
  server.on('GET', '/media/api/Fileimageinfo/GetListFileByGuid', (c) => {
    const assigned = assignments().filter((b) => b.owner === c.query('belongID') && b.node === c.query('nodeID'))
    return (
      refused(c) ?? {
        json: assigned.map((b) =>
          view(
            files().find((f) => f.guid === b.file)!,
            b,
          ),
        ),
      }
    )
  })
  server.on('DELETE', '/media/api/Fileimageinfo/removeFileimginfo', (c) => {
    if (!c.account) return refused(c)!
    return remove(c.query('fileID')) ? { json: true } : { status: 404, json: '文件不存在' }
  })

  server.on('POST', '/media/api/Businessinfo/BusinessFileinfoRelate', (c) => {
    if (!c.account) return refused(c)!
    assign([c.body].flat())
    return { json: true }
  })
  server.on('POST', '/media/api/Businessinfo/AddBusinessInfo', (c) => {
    if (!c.account) return refused(c)!
    assign([c.body])
    return { json: true }
  })
  server.on('POST', '/media/api/Businessinfo/UpdateMediaInfo', (c) => {
    if (!c.account) return refused(c)!
    for (const key of String(c.body.deleteData ?? '').split(',')) if (key) remove(key)
    assign(c.body.addData ?? [])
    return { json: true }
  })

  // ---- older calls for the files of a record on the hazard side
  server.on('POST', '/media/api/MultMedia/FindMedInfoList', (c) => {
    if (!c.account) return refused(c)!
    const assigned = assignments().filter((b) => b.owner === c.query('belongObjectGuid'))
    return {
      json: assigned.map((b) => {
        const file = files().find((f) => f.guid === b.file)!
        return {
          SAVEPATH: `${c.origin}/mediadown/${file.path}`,
          id: file.guid,
          ExtName: extname(file.name),
          businessID: b.guid,
          pId: b.node,
          name: file.name,
          FILENAME: basename(file.name, extname(file.name)),
          Thumbnail: `${c.origin}/mediadown/${file.path}`,
        }
      }),
    }
  })
  // Local web pages send their changes as text: `addData` holds "category#file," for each new file, and `deleteData`
  // holds the key of each assignment to delete, followed by ",".
  server.on('POST', '/media/MultimediaWebsite/api/MultMedia/UpdateMediaInfo', (c) => {
    if (!c.account) return refused(c)!
    const { addData = '', deleteData = '', moduleID: moduleid, belongObjectGuid: belongobjectid } = c.body
    for (const key of String(deleteData).split(',')) if (key) remove(key)
    const added = String(addData).split(',').filter(Boolean)
    assign(
      added.map((one) => {
        const [nodeid, fileinfoguid] = one.split('#')
        return { nodeid, fileinfoguid, moduleid, belongobjectid }
      }),
    )
    return { json: true }
  })
  server.on('POST', '/media/api/MultMedia/RemoveFileInfo', (c) => {
    if (!c.account) return refused(c)!
    return { json: remove(c.query('id')) ? 0 : 1 }
  })

  // ---- uploads of the training side
  server.on('POST', '/api/file/upload', (c) => {
    requireTrainingUser(c)
    const [file] = c.uploads
    if (!file?.data.length) return { json: { code: 400, success: false, data: null, msg: '文件为空' } }
    const path = server.keepFile(file)
    return apiResult({ link: path, name: path, originalName: file.name, url: path, path })
  })
}

export default media
