/** Removes the app's name from the user agent, because websites and sign-in pages reject unknown programs. */
export const browserUserAgent = (userAgent: string) => userAgent.replace(/ (?!AppleWebKit|Chrome|Safari)\S+\/\S+/g, "")
