/** Sites and sign-in pages turn away programs that they don't know, so it names the browser alone. */
export const browserUserAgent = (usual: string) => usual.replace(/ (?!AppleWebKit|Chrome|Safari)\S+\/\S+/g, "")
