/** Shanghai has no daylight saving time, so the offset is constant. */
const OFFSET_MS = 8 * 60 * 60 * 1000

/** Returns the calendar day that the backend uses, such as "2026-03-01". These texts sort by date. */
export const shanghaiDate = (epochMs: number) => new Date(epochMs + OFFSET_MS).toISOString().slice(0, 10)
