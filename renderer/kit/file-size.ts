const KIB = 1024

export function formatSize(bytes: number) {
  if (bytes < KIB) return `${bytes} B`
  const kibibytes = Math.round(bytes / KIB)
  return kibibytes < KIB ? `${kibibytes} KB` : `${(bytes / KIB / KIB).toFixed(1)} MB`
}
