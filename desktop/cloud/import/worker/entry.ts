// A worker thread that runs one task. If the task throws, the worker emits "error".

import { parentPort, workerData } from "node:worker_threads"
import { type Task, TASKS } from "#desktop/cloud/import/worker/tasks.ts"

const { task, input }: { task: Task; input: never } = workerData
parentPort?.postMessage(await TASKS[task](input))
