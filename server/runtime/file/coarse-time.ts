/** USB sticks and some network drives store times in steps of up to two seconds. */
export const coarseStepMs = 2000

/** Whether this time of a file likely comes from such a disk. */
export const isCoarseTime = (time: number) => time % 10 === 0
