/** Why a folder can't become a repository. */
export const newRepositoryObstacles = [
  "noGit",
  "notOneProject",
  "notWritable",
  "diskFull",
  "ownerUnsure",
  "damaged"
] as const

export type NewRepositoryObstacle = (typeof newRepositoryObstacles)[number]
