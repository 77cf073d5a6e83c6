/*
 * The media server stores the attached files of each type of record under a module id. Some types share an id. No page
 * of this app uses these ids, but tools and pages outside this repository may.
 */
export const moduleIds = {
  /** hazard survey */
  modeId_Dzdiaocha: '86343CDB-BCA2-4083-87A6-6E6AD38CCC5E',
  /** hazard screening */
  modeId_Dzpaicha: '863484DB-BCA2-1587-87A6-6E6AD38CCC5E',
  /** monitoring of hazards by residents */
  modeId_Dzqunce: '8639647B-B462-1587-87A6-6E6AD3874C5E',
  /** relocation of endangered residents */
  modeId_Dzbanqian: '863484DB-BCA2-1587-87A6-541AD38CCC5E',
  /** engineering projects against hazards */
  modeId_Dzproject: '863484DB-BCA2-1587-87A6-5484738CCC5E',
  /** groundwater monitoring point */
  modeId_MonitorObject: '86343CDB-BCA2-4083-87A6-6E6AD38CCC5E',
  /** geothermal source */
  modeId_GEOTHERM: '93D384F6-B5B1-4B27-BBA5-0160ABC0A0B2',
  /** mineral water */
  modeId_GEOTHERMWater: '23B9AB8C-8805-4AE4-AFFE-86EFCD669E50',
  /** mine problem */
  modeId_Question: 'fddeed1c-d4f8-438a-98be-28cbca206671',
  /** mine basic information */
  modeId_BaseInfo: 'fddeed1c-d4f8-438a-98be-28cbca206671',
  /** rockfall */
  modeId_Avalanche: 'b33b8ef2-cdb8-5e3a-951b-f73125ba1c13',
  /** landslide */
  modeId_Landslip: '13b9c8c0-039c-bfe7-f631-b97dda76c56d',
  /** debris flow */
  modeId_Debrisflow: '7EA5B92C-7D80-49E4-84E6-9634D7C268F5',
  /** ground collapse and ground fissure */
  modeId_CollapseandLandcrack: '2419D71A-98DA-4351-AA5C-C1CF5F6F9B96',
  /** damage to aquifers */
  modeId_AquiferInfo: '35E9271A-98DA-4351-AA5C-C1CF5F6F9B96',
  /** damage to landforms */
  modeId_TerrainInfo: '7F18E51B-98DA-4351-AA5C-C1CF5F6F9B96',
  /** waste water, liquid and solid waste */
  modeId_WasteInfo: '6EB1831B-98DA-4351-AA5C-C1CF5F6F9B96',
  /** water samples */
  modeId_WasteGather: '90E2F8E2-98DA-4351-AA5C-C1CF5F6F9B96',
  /** soil samples */
  modeId_SoilGather: '2419D71A-98DA-4351-AA5C-C1CF5F6F9B96',
  /** mine shaft */
  modeId_KJInfo: '83C7F5B8-5C73-48cc-9B90-449D947FD98F',
  /** engineering works against hazards */
  modeId_ZLGCInfo: '7761ab3a-1cda-4fbb-3923-c87399c17626',
  /** mined-out area */
  modeId_CKQInfo: '78DC9B1A-870D-47F4-B7EB-083212890E4E',
  /** fossil specimen */
  modeId_GSWBB: 'f71a62f3-f3c7-4cd8-96bd-db8fc460586c',
  /** fossil site */
  modeId_GSWCD: 'ff1258cb-e4aa-44c8-be33-e9e29280d421',
  /** monitoring point for geological heritage */
  modeId_MonitorObject2: '86343CDB-BCA2-4083-87A6-6E6AD38CCC22',
  /** domestic fossil specimen that leaves the country */
  modeId_DomesticLeave: '49CCD26B-9AFB-4088-A3FB-A6C0761ABF7E',
  /** domestic fossil specimen that enters the country */
  modeId_DomesticEntry: '0AB5F741-F312-459C-91ED-D322B3AB926D',
  /** foreign fossil specimen that leaves the country */
  modeId_OverseasLeave: 'EA958ADF-325B-4BC0-91C9-69815D371694',
  /** geopark */
  modeId_GEOPARK: '7ac24d86-a2ef-47b9-ac82-01ee1b72f22d',
  /** disaster and danger report */
  modeId_Yjzh_xq: '86863CDB-BCA2-4083-87A6-6e5AD8154CCE',
  /** emergency investigation */
  modeId_Yjzh_yjdc: '863251DB-BCA2-8183-87A6-6E6AD384CC5E',
  /** work card, evacuation card and emergency plan of a hazard point (两卡一表) */
  modeId_LKYB: '28faccd1-4d78-4caf-b904-df74e772e076',
  /** query of engineering projects against hazards */
  modeId_ZLGC: 'd7f779aa-d2c0-41cc-8859-d42668408f42',
  /** query of relocations */
  modeId_BQBR: 'ecce6ba5-0ce1-4c71-af06-12dec020bc4a',
  /** data that residents collect when they monitor hazards */
  modeId_QCQF: 'dcd1d0aa-1d51-4142-ae82-db812158b0da',
}
