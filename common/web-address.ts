export const isWebAddress = (address: string) => /^https?:\/\//i.test(address)
