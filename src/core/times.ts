/* How servers write a time. Apart from the other dates: whoever signs in needs no calendar. */

const WITH_T = /^(\d{4}-\d\d-\d\d)T(\d\d:\d\d:\d\d)(\.\d+)?$/
const written = (_: string, day: string, time: string) => (time === '00:00:00' ? day : `${day} ${time}`)

/**
 * An answer whose times stand as people here write them, in place: "2024-03-05T08:09:10" is "2024-03-05 08:09:10", and a
 * day that came with a midnight is that day. Nobody types a "T": all other text stays.
 */
export function timesIn<T>(answer: T): T {
  if (typeof answer === 'string') return answer.replace(WITH_T, written) as T
  for (const key in answer) if (answer[key]) answer[key] = timesIn(answer[key])
  return answer
}
