/* Dictionaries of both back-ends. */
import { dictionaries } from '../seed/dictionaries'
import { apiResult, hazardResult, requireClient, requireHazard } from '../reply'
import { trainingDictionaries } from '../seed/codeLists'
import type { Family } from '../types'

const family: Family = (server) => {
  server.on('GET', '/api/DataItemApi/GetBusinessDataItemDic', (c) => {
    requireHazard(c)
    return hazardResult(dictionaries)
  })
  server.on('GET', '/blade-system/dict-biz/dictionary', (c) => {
    requireClient(c)
    return apiResult(trainingDictionaries[c.query('code')] ?? [])
  })
  // Returns a dictionary as a tree: its items are children of the dictionary itself.
  server.on('GET', '/blade-system/dict-biz/list', (c) => {
    requireClient(c)
    const children = trainingDictionaries[c.query('code')]
    return apiResult(children ? [{ dictKey: '-1', dictValue: c.query('code'), children }] : [])
  })
}

export default family
