/** Whether a page opens without a sign-in: only the sign-in and registration pages do. */
export const isPublicRoute = (route = ''): boolean => /^\/?pages\/(login|register)\//.test(route)
