/** Only the addresses: a clip is fetched when it is played. Made by scripts/sounds.ts. */
export default import.meta.glob<string>("./clips/*.aac", { query: "?url&no-inline", import: "default", eager: true })
