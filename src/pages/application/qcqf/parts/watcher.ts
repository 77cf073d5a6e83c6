/* Form and store for adding a watcher: a resident who watches a hazard point. */
import { qcqfApi } from '@/common/hazard/qcqfApi'
import { hazardToken } from '@/common/script/hazardToken'
import { chosenRegionName } from '@/components/region/chosenRegionName'
import type { Page, Row } from '@/platform/types'
import { matchesSent, findKeyInPages } from '@/record/form/findSent'
import { outcomeOf, type FormStore } from '@/record/form/store'
import { code, region, star, text, type Check, type FormTable } from '@/record/form/table'

/**
 * Shared by the toast in correctInput and by the check of the form, so that both give the same
 * message.
 */
const WRONG_PHONE = '电话格式不正确！'
/**
 * Accepts 11 digits of which the first is 1, ignoring blanks around them. ' 12345678901 ' passes;
 * '123 4567 8901' and a number with a country code in front don't. A missing value becomes '' and
 * fails.
 */
const isPhone = (value: unknown) => /^1[0-9]{10}$/.test(String(value ?? '').trim())
/**
 * The value is turned into text first, so the number 0 counts as filled in, while null, undefined
 * and mere blanks count as empty.
 */
const isEmpty = (value: unknown) => !String(value ?? '').trim()

/** Levels of a region, each with its fields for the area's id, its name, and the id a second time. */
const LEVELS = [
  ['province', 'PROVINCE', 'PROVINCENAME', 'F_ProvinceId'],
  ['city', 'CITY', 'CITYNAME', 'F_CityId'],
  ['area', 'COUNTY', 'COUNTRYNAME', 'F_CountyId'],
  ['town', 'TOWN', 'TOWNNAME', 'F_TownId'],
] as const

/** Checks a level of the region. All levels are filled in by the same row. */
const regionCheck = (level: string, message: string): Check => ({
  field: 'REGION',
  message,
  refuse: (record) => isEmpty(record[level]),
})

/**
 * One choice of a region yields 13 fields: REGION and three for each of the four levels. A level
 * that is missing from the choice yields '' instead of being left out, so that no town of an
 * earlier choice remains in the record.
 */
export const createWatcherForm = (page: Page): FormTable => ({
  layout: 'cards',
  sections: [
    {
      title: '',
      rows: [
        text('姓名', 'OBSERVATIONPEOPLE', { ...star, placeholder: '请输入' }),
        code('电话', 'OBSERVATIONPHONE', {
          ...star,
          placeholder: '请输入',
          correctInput(value) {
            // Only warns and returns the value unchanged; it is the check below that refuses a
            // wrong number. An empty value gets no toast here, because it has a message of its
            // own.
            if (!isEmpty(value) && !isPhone(value)) page.toast(WRONG_PHONE, { at: 'bottom' })
            return value
          },
        }),
        region(
          '行政区划',
          'REGION',
          (choice) => ({
            REGION: chosenRegionName(choice),
            ...Object.fromEntries(
              LEVELS.flatMap(([level, id, name, again]) => [
                [id, choice[level]?.F_AreaId ?? ''],
                [name, choice[level]?.F_AreaName ?? ''],
                [again, choice[level]?.F_AreaId ?? ''],
              ]),
            ),
          }),
          { ...star, hazard: true, at: ({ record }) => record.TOWN },
        ),
      ],
    },
  ],
  checks: [
    { field: 'OBSERVATIONPEOPLE', message: '请输入姓名！' },
    { field: 'OBSERVATIONPHONE', message: '请输入电话！' },
    { field: 'OBSERVATIONPHONE', message: WRONG_PHONE, refuse: (record) => !isPhone(record.OBSERVATIONPHONE) },
    regionCheck('PROVINCE', '请选择省！'),
    regionCheck('CITY', '请选择市！'),
    regionCheck('COUNTY', '请输入县(区)！'),
    // In a city without counties, the server may list no towns, either.
    {
      field: 'REGION',
      message: '请输入乡镇！',
      // With CITY 'a' and COUNTY 'a', an empty TOWN passes; with COUNTY 'b' it is refused. If both
      // are empty they are equal too, but then the checks above already refuse the record.
      refuse: ({ CITY, COUNTY, TOWN }) => isEmpty(TOWN) && COUNTY !== CITY,
    },
  ],
  saveMessages: { done: '新增成功！', doneAt: 'bottom', withTick: true, failed: '新增失败！' },
})

/**
 * The destructuring skips the key of each level and keeps its three field names, which gives 12
 * empty fields.
 */
const BLANK: Row = {
  GUID: '',
  OBSERVATIONPEOPLE: '',
  OBSERVATIONPHONE: '',
  UPDATETIME: '',
  ...Object.fromEntries(LEVELS.flatMap(([, ...fields]) => fields.map((field) => [field, '']))),
}

export const createWatcherStore = (onSaved: () => void): FormStore => {
  return {
    draftKey: 'watcher:new',
    appendOnly: 'many',
    // Hands out a copy, so that input in one form can't change BLANK and turn up in the next.
    open: async () => ({ record: { ...BLANK }, isNew: true }),
    onSaved,
    // Sends everything but REGION, the joined name of the choice; the ids and names of the levels
    // still describe the region.
    save: async ({ REGION: _, ...person }) => outcomeOf(await qcqfApi.addQCQFR(hazardToken(), person)),
    // The server is asked by name only, and people can share a name, so each result is also
    // compared by phone.
    find: ({ data: { OBSERVATIONPEOPLE, OBSERVATIONPHONE } }) =>
      findKeyInPages(
        (page, size) => qcqfApi.GetQCQFR(page, size, hazardToken(), { NAME: OBSERVATIONPEOPLE, DISTRICTCODE: '' }),
        (one) => matchesSent(one, { OBSERVATIONPEOPLE, OBSERVATIONPHONE }),
      ),
  }
}
