const RELEASE_AFTER_MS = 60_000

export function downloadAddress(address: string, filename: string) {
  const link = Object.assign(document.createElement("a"), { href: address, download: filename })
  link.click()
}

export function downloadBlob(blob: Blob, filename: string) {
  const address = URL.createObjectURL(blob)
  downloadAddress(address, filename)
  // The download reads the URL only after the click has returned.
  setTimeout(() => URL.revokeObjectURL(address), RELEASE_AFTER_MS)
}
