import type { Credentials } from '@/common/types'
import { deviceCalls } from '@/common/uncalled/deviceCalls'
import { responseBody200, toCallResult, endpoint, type CallResult } from './request'

/**
 * Assigns one uploaded file to one record. The code says "assign" for this; only the server and stored data say
 * "binding".
 */
export interface MediaBindingDto {
  guid: string | null
  nodeid: string
  moduleid: string
  belongobjectid: string
  fileinfoguid: string
}
/** A group of attachments on the media server. */
export interface FileNode {
  nodeID: string
  nodeName: string
}
/** A stored file. Its addresses are server paths with backslashes. */
export interface FileRecord {
  nodeid: string
  filename: string
  bussinessGuid: string
  isComplete?: number | string
  transformationFileAddress: string
  originalFileAddress: string
}
export interface MediaNodes {
  fileNodeDTOs: FileNode[]
  fileBussinessDTOs: FileRecord[]
}

/** Calls about files on the media server. `deviceCalls` adds the calls about devices. */
export class constructionentry extends deviceCalls {
  /** Lists the groups, and the files that the record `belongID` has in them. */
  static getMediaNodelist = endpoint<
    [credentials: Credentials, of: { nodeMark: string; belongID: string }],
    MediaNodes | undefined
  >({
    method: 'GET',
    server: 'media',
    path: '/api/Fileimageinfo/GetNodeANDFilebyMark',
    data: (_, { nodeMark, belongID }) => ({ nodeMark, belongID }),
    credentials: (credentials) => credentials,
    reply: responseBody200,
  })
  /** Deletes and adds assignments. `deleteData`: keys of the assignments to delete, joined with ",". */
  static getUpdataSaveMedia = endpoint<
    [credentials: Credentials, update: { deleteData: string; addData: MediaBindingDto[] }],
    CallResult
  >({
    method: 'POST',
    server: 'media',
    path: '/api/Businessinfo/UpdateMediaInfo',
    data: (_, { deleteData, addData }) => ({ deleteData, addData }),
    credentials: (credentials) => credentials,
    reply: toCallResult(),
  })
  /** Assigns uploaded files to records. */
  static getAddBusinessInfoAll = endpoint<[credentials: Credentials, assignments: MediaBindingDto[]], CallResult>({
    method: 'POST',
    server: 'media',
    path: '/api/Businessinfo/BusinessFileinfoRelate',
    data: (_, assignments) => assignments,
    credentials: (credentials) => credentials,
    reply: toCallResult(),
  })
  /** Reads the server record of an uploaded file. */
  static GetMediaInfo = endpoint<[credentials: Credentials, fileKey: string], CallResult<FileRecord>>({
    method: 'GET',
    server: 'media',
    path: '/api/Fileimageinfo/GetByKey',
    data: (_, key) => ({ fileGuid: key, key }),
    credentials: (credentials) => credentials,
    reply: toCallResult(),
  })
  /** Deletes an assignment. `assignmentKey`: `bussinessGuid` of the file. */
  static getremovemedia = endpoint<[credentials: Credentials, assignmentKey: string], CallResult>({
    method: 'DELETE',
    server: 'media',
    path: '/api/Fileimageinfo/removeFileimginfo',
    query: (_, fileID) => [['fileID', fileID]],
    credentials: (credentials) => credentials,
    reply: toCallResult(),
  })
}
