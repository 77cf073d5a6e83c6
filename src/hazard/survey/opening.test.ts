import { expect, test } from 'vitest'
import { openedByHost, openedByPage, surveyNames, type HostSettings, type Opening } from './opening'

const P = '510181010001'
const project = { F_PROJECTID: 'p', F_PROJECTNAME: '项目' }

test.each<[string, Record<string, string>, boolean, Opening]>([
  [
    'out of the list: read and saved as a record of its project',
    { sjly: '3', sjlyid: 's', UNIFIEDCODE: P, origin: 'st' },
    true,
    {
      read: { sjly: '3', sjlyid: 's', UNIFIEDCODE: P },
      save: { sjly: '3', sjlyid: 's', UNIFIEDCODE: P },
      preset: {},
    },
  ],
  [
    'from a patrol: read there, saved to the project',
    { sjly: '2', sjlyid: 's', UNIFIEDCODE: P },
    true,
    {
      read: { sjly: '2', sjlyid: 's', UNIFIEDCODE: P },
      save: { sjly: '3', sjlyid: 's', UNIFIEDCODE: P },
      preset: {},
    },
  ],
  [
    'with an empty project type it goes back to where it came from',
    { sjly: '2', sjlyid: 's', UNIFIEDCODE: P, projectType: '' },
    true,
    {
      read: { sjly: '2', sjlyid: 's', UNIFIEDCODE: P },
      save: { sjly: '2', sjlyid: 's', UNIFIEDCODE: P },
      preset: {},
    },
  ],
  ['a tile without a project', {}, true, { save: { sjly: '3', UNIFIEDCODE: '' }, preset: {} }],
  [
    'a new point of a project, with or without a network',
    { PROJECTID: 'p', PROJECTNAME: '项目' },
    false,
    { save: { sjly: '3', UNIFIEDCODE: '' }, preset: project },
  ],
  [
    'an empty project type alone: the record of the point itself',
    { projectType: '', PROJECTID: 'p' },
    true,
    { save: { sjly: '', UNIFIEDCODE: '' }, preset: {} },
  ],
  [
    'without a network the code finds the row, which keeps its source',
    { sjly: '3', sjlyid: 's', UNIFIEDCODE: P },
    false,
    { read: { sjly: '3', sjlyid: 's', UNIFIEDCODE: P }, save: { UNIFIEDCODE: P }, preset: {} },
  ],
])('page: %s', (_, query, online, opening) => expect(openedByPage(query, online)).toEqual(opening))

test.each<[string, HostSettings, boolean, Opening]>([
  [
    'a declaration decides, whatever the source says',
    { DECLAREID: 'd', SJLY: '3', SJLYID: 's', UNIFIEDCODE: P, origin: 'st' },
    true,
    {
      read: { sjly: '2', sjlyid: 'd', UNIFIEDCODE: P },
      save: { sjly: '2', sjlyid: 'd', UNIFIEDCODE: P },
      preset: {},
    },
  ],
  [
    'a patrol reads the record of the point and saves its own',
    { UNIFIEDCODE: P, origin: 'st' },
    true,
    { read: { sjly: '', sjlyid: '', UNIFIEDCODE: P }, save: { sjly: '2', sjlyid: '', UNIFIEDCODE: P }, preset: {} },
  ],
  [
    'a check on site goes back to where it came from',
    { UNIFIEDCODE: P, SJLY: '3', SJLYID: 's' },
    true,
    {
      read: { sjly: '3', sjlyid: 's', UNIFIEDCODE: P },
      save: { sjly: '3', sjlyid: 's', UNIFIEDCODE: P },
      preset: {},
    },
  ],
  [
    'a new point found on a patrol',
    { origin: 'st' },
    true,
    { read: undefined, save: { sjly: '2', UNIFIEDCODE: '' }, preset: {} },
  ],
  [
    'without a network the row on the phone',
    { UNIFIEDCODE: P, SJLY: '3', SJLYID: 's' },
    false,
    { read: { UNIFIEDCODE: P }, save: { UNIFIEDCODE: P }, preset: {} },
  ],
])('embedded: %s', (_, host, online, opening) => expect(openedByHost(host, online)).toEqual(opening))

test('what was typed into a new survey of the phone is found again once that has gone up', () => {
  const survey = { UNIFIEDCODE: P, SJLY: '3' }
  const [typed] = surveyNames(survey, { UNIFIEDCODE: P })
  expect(surveyNames({ ...survey, SJLYID: 's' }, { sjly: '3', sjlyid: 's', UNIFIEDCODE: P })).toContain(typed)
})
