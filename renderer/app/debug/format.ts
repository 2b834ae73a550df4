// Formats the metrics of the debug bar. Unknown metrics become undefined.

type Figure = number | undefined

const isKnown = (value: Figure): value is number => value !== undefined && !Number.isNaN(value)

export const formatInteger = (value: Figure) => (isKnown(value) ? String(Math.round(value)) : undefined)

export const milliseconds = (value: Figure, decimals = 0) =>
  isKnown(value) ? `${value.toFixed(decimals)}ms` : undefined

export function megabytes(bytes: Figure) {
  if (!isKnown(bytes)) return undefined
  const size = bytes / 1024 / 1024
  return `${size.toFixed(size < 1024 ? 1 : 0)}MB`
}

export const heapUse = ({ used = 0, limit }: { used?: number; limit?: number }) =>
  isKnown(limit) && limit > 0 ? `${Math.round((used / limit) * 100)}%` : undefined

/** Returns whether a value is above its limit, or below it with `lowIsBad`. */
export const isBad = (value: Figure, limit: number, lowIsBad = false) =>
  isKnown(value) && (lowIsBad ? value < limit : value > limit)
