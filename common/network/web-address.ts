export const isWebAddress = (address: string) => /^https?:\/\//i.test(address)

export const isWebOrMailAddress = (address: string) => /^(https?|mailto):$/.test(URL.parse(address)?.protocol ?? "")
