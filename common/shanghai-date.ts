/** Shanghai has no summer time, so no formatter is needed. */
const OFFSET_MS = 8 * 60 * 60 * 1000

/** The calendar day by which the backend counts, as "2026-03-01". Such texts compare in date order. */
export const shanghaiDate = (epochMs: number) => new Date(epochMs + OFFSET_MS).toISOString().slice(0, 10)
