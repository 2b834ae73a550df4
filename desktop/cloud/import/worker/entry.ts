// A worker thread that runs one task, and reports how far it is. If the task throws, the worker emits "error".

import { parentPort, workerData } from "node:worker_threads"
import { type Message, type Task, TASKS } from "#desktop/cloud/import/worker/tasks.ts"

const { task, input }: { task: Task; input: never } = workerData
const send = (message: Message<Task>) => parentPort?.postMessage(message)
const result = await TASKS[task](input, (fraction) => send({ fraction }))
send({ result })
