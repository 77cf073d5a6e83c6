/* Dictionaries of both back-ends: lists of codes with their names, such as the options of a form field. */
import { hazardDictionaries } from '../seed/dictionaries'
import { apiResult, hazardResult, requireApp, requireHazardUser } from '../reply'
import { trainingDictionaries } from '../seed/codeLists'
import type { Family } from '../types'

const family: Family = (server) => {
  server.on('GET', '/api/DataItemApi/GetBusinessDataItemDic', (c) => {
    requireHazardUser(c)
    return hazardResult(hazardDictionaries)
  })
  server.on('GET', '/blade-system/dict-biz/dictionary', (c) => {
    requireApp(c)
    return apiResult(trainingDictionaries[c.query('code')] ?? [])
  })
  // This response is a tree: its root is the dictionary, and the items are the children of the root.
  server.on('GET', '/blade-system/dict-biz/list', (c) => {
    requireApp(c)
    const children = trainingDictionaries[c.query('code')]
    return apiResult(children ? [{ dictKey: '-1', dictValue: c.query('code'), children }] : [])
  })
}

export default family
