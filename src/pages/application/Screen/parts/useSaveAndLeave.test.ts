import { beforeEach, expect, test, vi } from 'vitest'
import { ref } from 'vue'
import type { Row } from '@/platform/types'
import type { OpenPatrol } from './useOpenPatrol'
import type { PatrolTabs } from './usePatrolTabs'
import { useSaveAndLeave } from './useSaveAndLeave'

const page = vi.hoisted(() => ({
  ref: { alive: true },
  query: {},
  setMode: (_: string) => {},
  bus: { on: (_: string, listener: (mode: string) => void) => void (page.setMode = listener), emit: () => {} },
  ...{ toast: vi.fn(), back: vi.fn(), loading: () => () => {} },
  ...{ onBack: () => {}, onUnload: () => {}, onTitleButton: () => {}, setButtons: () => {} },
}))
const isInputBlocked = ref(false)
vi.mock('@/platform/pages', () => ({ usePage: () => page, addressAsRoute: (address: string) => address }))
vi.mock('@/platform/viewport', () => ({ closeKeyboard: () => {} }))
vi.mock('@/record/form/useRecordForm', () => ({ provideInputBlock: () => isInputBlocked }))
vi.mock('@/common/script/network', () => ({ offerToWorkOffline: async () => false }))
vi.mock('@/common/script/session', () => ({ session: { userId: () => 'me', isOpen: () => true } }))

const steps = vi.hoisted(() => ({
  prepareSave: vi.fn(),
  savePreparedForms: vi.fn(),
  deleteDrafts: vi.fn(),
  deferDrafts: vi.fn(),
}))
vi.mock('./patrolSaveSteps', () => steps)

const form = {
  record: {},
  switchStore: vi.fn(),
  resumeDraft: vi.fn(),
  waitForDrafts: async () => {},
  copyToPhone: async () => {},
  finishForNextPage: async () => {},
  hasUnsavedInput: vi.fn(),
  isStorageFull: () => false,
}
const open = () =>
  useSaveAndLeave(
    { query: {}, worksOnline: ref(true), isPendingUpload: ref(false), isReady: ref(false) } as unknown as OpenPatrol,
    { forms: () => [form], findIncompleteForm: () => undefined } as unknown as PatrolTabs,
  )
async function goOffline() {
  await Promise.resolve()
  page.setMode('offline')
}
const plan = (other?: Row) => ({ savesAllOnServer: true, requiredForms: [], result: '', ...other })
beforeEach(() => {
  vi.clearAllMocks()
  isInputBlocked.value = false
  steps.prepareSave.mockResolvedValue(plan())
  steps.savePreparedForms.mockResolvedValue({ ok: true, keys: [] })
  steps.deleteDrafts.mockResolvedValue(undefined)
  steps.deferDrafts.mockResolvedValue(true)
  form.switchStore.mockResolvedValue(undefined)
  form.hasUnsavedInput.mockReturnValue(false)
})

test.each(['prepareSave', 'savePreparedForms', 'deleteDrafts', 'deferDrafts'] as const)(
  'if %s throws an error, the page and its forms accept input again, and the user can save again',
  async (step) => {
    const { saveData } = open()
    steps.prepareSave.mockResolvedValue(plan({ savesAllOnServer: step !== 'deferDrafts' }))
    form.switchStore.mockRejectedValue(new Error())
    steps[step].mockImplementationOnce(async () => {
      await goOffline()
      throw new Error(step)
    })
    await expect(saveData(false)).rejects.toThrow(step)
    expect(isInputBlocked.value).toBe(false)
    expect(form.resumeDraft).toHaveBeenCalled()
    await saveData(false)
    expect(page.back).toHaveBeenCalled()
  },
)

test('if the user goes online or offline while a save is prepared, it is prepared again with the new stores', async () => {
  const { saveData } = open()
  const current = plan()
  steps.prepareSave.mockImplementationOnce(async () => {
    await goOffline()
    return plan()
  })
  steps.prepareSave.mockImplementationOnce(async () => {
    expect(form.switchStore).toHaveBeenCalledOnce()
    return current
  })
  await saveData(false)
  expect(steps.savePreparedForms.mock.calls.map(([, save]) => save === current)).toEqual([true])
})

test('if the user chooses another result while a save is prepared, it is prepared again for this result', async () => {
  const { saveData } = open()
  const recordForm = { record: { ISYHDCHANGE: '1' } }
  steps.prepareSave.mockResolvedValueOnce(plan({ recordForm, result: '2' }))
  const current = plan({ recordForm, result: '1' })
  steps.prepareSave.mockResolvedValueOnce(current)
  await saveData(true)
  expect(steps.savePreparedForms.mock.calls.map(([, save]) => save === current)).toEqual([true])
})

test('the forms change their stores only after the drafts of a save are deleted', async () => {
  const { saveData } = open()
  steps.deleteDrafts.mockImplementationOnce(async () => {
    await goOffline()
    await new Promise((resolve) => setTimeout(resolve))
    expect(form.switchStore).not.toHaveBeenCalled()
  })
  await saveData(false)
  await vi.waitFor(() => expect(form.switchStore).toHaveBeenCalled())
})

test.each([
  ['stays open with what they type into another form meanwhile', false, 0],
  ['closes despite earlier input in another form, which they no longer want', true, 1],
])('if the user continues offline during a save, the page %s', async (_, isOlder, closings) => {
  const { saveData } = open()
  form.hasUnsavedInput.mockReturnValue(isOlder)
  steps.savePreparedForms.mockImplementationOnce(async () => {
    await goOffline()
    expect(isInputBlocked.value).toBe(false)
    form.hasUnsavedInput.mockReturnValue(true)
    return { ok: true, keys: [] }
  })
  await saveData(false)
  expect(page.back).toHaveBeenCalledTimes(closings)
  expect(steps.deleteDrafts).toHaveBeenCalledTimes(closings)
})
