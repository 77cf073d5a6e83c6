/* Code lists of both back-ends. */
import { hazardResult, requireHazard } from '../reply'
import type { Family } from '../types'

const dictionaries: Family = (server) => {
  server.on('GET', '/api/DataItemApi/GetBusinessDataItemDic', (c) => {
    requireHazard(c)
    return hazardResult({})
  })
}

export default dictionaries
