/**
 * Collects the English texts of all folders under `renderer`, keyed by file path.
 */
export default import.meta.glob<object>("../../**/texts/en.ts", { import: "default", eager: true })
