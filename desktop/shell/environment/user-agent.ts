/** Removes only the name of Electron. A bare browser name would be refused by the sign-in pages of some sites. */
export const browserUserAgent = (userAgent: string) => userAgent.replace(/ Electron\/\S+/, "")
