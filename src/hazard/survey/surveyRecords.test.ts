import { expect, test } from 'vitest'
import {
  sourceAndTargetForEmbedded,
  sourceAndTargetForPage,
  surveyDraftKeys,
  type HostSettings,
  type SurveySourceAndTarget,
} from './surveyRecords'

const P = '510181010001'
const project = { F_PROJECTID: 'p', F_PROJECTNAME: '项目' }

test.each<[string, Record<string, string>, boolean, SurveySourceAndTarget]>([
  [
    'a record from the list is read from its project, and saved to the same project',
    { sjly: '3', sjlyid: 's', UNIFIEDCODE: P, origin: 'st' },
    true,
    {
      source: { sjly: '3', sjlyid: 's', UNIFIEDCODE: P },
      target: { sjly: '3', sjlyid: 's', UNIFIEDCODE: P },
      preset: {},
    },
  ],
  [
    'a record of a patrol is saved to the project',
    { sjly: '2', sjlyid: 's', UNIFIEDCODE: P },
    true,
    {
      source: { sjly: '2', sjlyid: 's', UNIFIEDCODE: P },
      target: { sjly: '3', sjlyid: 's', UNIFIEDCODE: P },
      preset: {},
    },
  ],
  [
    'with an empty project type a record is saved to its own source',
    { sjly: '2', sjlyid: 's', UNIFIEDCODE: P, projectType: '' },
    true,
    {
      source: { sjly: '2', sjlyid: 's', UNIFIEDCODE: P },
      target: { sjly: '2', sjlyid: 's', UNIFIEDCODE: P },
      preset: {},
    },
  ],
  ['a new point from a hub entry has no project yet', {}, true, { target: { sjly: '3', UNIFIEDCODE: '' }, preset: {} }],
  [
    'a new point gets its project, also offline',
    { PROJECTID: 'p', PROJECTNAME: '项目' },
    false,
    { target: { sjly: '3', UNIFIEDCODE: '' }, preset: project },
  ],
  [
    'a new point with an empty project type belongs to no project',
    { projectType: '', PROJECTID: 'p' },
    true,
    { target: { sjly: '', UNIFIEDCODE: '' }, preset: {} },
  ],
  [
    'offline, a record is found by the code of its point, and keeps its source',
    { sjly: '3', sjlyid: 's', UNIFIEDCODE: P },
    false,
    { source: { sjly: '3', sjlyid: 's', UNIFIEDCODE: P }, target: { UNIFIEDCODE: P }, preset: {} },
  ],
])('in a form that is a page of its own, %s', (_, query, online, opening) =>
  expect(sourceAndTargetForPage(query, online)).toEqual(opening),
)

test.each<[string, HostSettings, boolean, SurveySourceAndTarget]>([
  [
    'the survey of a declaration is opened, even if another source is given',
    { DECLAREID: 'd', SJLY: '3', SJLYID: 's', UNIFIEDCODE: P, origin: 'st' },
    true,
    {
      source: { sjly: '2', sjlyid: 'd', UNIFIEDCODE: P },
      target: { sjly: '2', sjlyid: 'd', UNIFIEDCODE: P },
      preset: {},
    },
  ],
  [
    'a patrol reads the record of the point, and saves a separate record',
    { UNIFIEDCODE: P, origin: 'st' },
    true,
    { source: { sjly: '', sjlyid: '', UNIFIEDCODE: P }, target: { sjly: '2', sjlyid: '', UNIFIEDCODE: P }, preset: {} },
  ],
  [
    'a check on site saves to the same record that it has read',
    { UNIFIEDCODE: P, SJLY: '3', SJLYID: 's' },
    true,
    {
      source: { sjly: '3', sjlyid: 's', UNIFIEDCODE: P },
      target: { sjly: '3', sjlyid: 's', UNIFIEDCODE: P },
      preset: {},
    },
  ],
  [
    'a new point from a patrol is saved as a record of the patrol',
    { origin: 'st' },
    true,
    { source: undefined, target: { sjly: '2', UNIFIEDCODE: '' }, preset: {} },
  ],
  [
    'offline, the local copy is read and changed',
    { UNIFIEDCODE: P, SJLY: '3', SJLYID: 's' },
    false,
    { source: { UNIFIEDCODE: P }, target: { UNIFIEDCODE: P }, preset: {} },
  ],
])('in a form within a host page, %s', (_, host, online, opening) =>
  expect(sourceAndTargetForEmbedded(host, online)).toEqual(opening),
)

test('if a survey was created on the phone, its draft is still found after the upload', () => {
  const survey = { UNIFIEDCODE: P, SJLY: '3' }
  const [typed] = surveyDraftKeys(survey, { UNIFIEDCODE: P })
  expect(surveyDraftKeys({ ...survey, SJLYID: 's' }, { sjly: '3', sjlyid: 's', UNIFIEDCODE: P })).toContain(typed)
})
