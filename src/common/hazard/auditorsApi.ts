import { hazardSearch } from './hazardCall'

/** Users who may check a point on site. */
export class auditorsApi {
  static getUser = hazardSearch('/api/TBL_AUDITORSApi/GetHCR', () => 'GUID')
}
