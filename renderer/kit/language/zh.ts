/**
 * Collects the `zh` texts of all folders under `renderer`, keyed by file path.
 */
export default import.meta.glob<object>("../../**/texts/zh.ts", { import: "default", eager: true })
