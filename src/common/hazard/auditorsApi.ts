import { hazardSearch } from './hazardCall'

/** People who may look at a point on site. */
export class auditorsApi {
  static getUser = hazardSearch('/api/TBL_AUDITORSApi/GetHCR', () => 'GUID')
}
