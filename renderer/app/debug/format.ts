// Formats the figures of the debug bar. Unknown figures become undefined.

type Figure = number | undefined

const known = (value: Figure): value is number => value !== undefined && !Number.isNaN(value)

export const whole = (value: Figure) => (known(value) ? String(Math.round(value)) : undefined)

export const milliseconds = (value: Figure, decimals = 0) => (known(value) ? `${value.toFixed(decimals)}ms` : undefined)

export function megabytes(bytes: Figure) {
  if (!known(bytes)) return undefined
  const size = bytes / 1024 / 1024
  return `${size.toFixed(size < 1024 ? 1 : 0)}MB`
}

export const heapUse = ({ used = 0, limit }: { used?: number; limit?: number }) =>
  known(limit) && limit > 0 ? `${Math.round((used / limit) * 100)}%` : undefined

/** Returns whether a value is above its limit, or below it with `lowIsBad`. */
export const isBad = (value: Figure, limit: number, lowIsBad = false) =>
  known(value) && (lowIsBad ? value < limit : value > limit)
