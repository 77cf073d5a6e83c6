import { hazardPageCallWithUrlFilter } from './hazardCall'

/** Lists the users who may check a point on site. */
export class auditorsApi {
  static getUser = hazardPageCallWithUrlFilter('/api/TBL_AUDITORSApi/GetHCR', () => 'GUID')
}
