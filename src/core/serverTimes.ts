/* Converts the times in server responses. This code is not in `src/core/dates.ts`, so that the sign-in page need
   not load the date library. */

const ISO_TIME = /^(\d{4}-\d\d-\d\d)T(\d\d:\d\d:\d\d)(\.\d+)?$/
const formatTime = (_: string, day: string, time: string) => (time === '00:00:00' ? day : `${day} ${time}`)

/**
 * Changes all times in a response, without copying it: "2024-03-05T08:09:10" becomes "2024-03-05 08:09:10", and a time
 * at midnight becomes the day alone. Only times with a "T" are changed, because users never type times in this form.
 */
export function convertTimes<T>(response: T): T {
  if (typeof response === 'string') return response.replace(ISO_TIME, formatTime) as T
  for (const key in response) if (response[key]) response[key] = convertTimes(response[key])
  return response
}
