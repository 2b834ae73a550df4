/**
 * Collects the `zht` texts of all folders under `renderer`, keyed by file path.
 */
export default import.meta.glob<object>("../../**/texts/zht.ts", { import: "default", eager: true })
