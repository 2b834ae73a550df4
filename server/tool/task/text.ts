// The texts of the task tool for the model.

export const description = `Launches a new agent that works through a complex task of several steps on its own. You must say with subagent_type which agent that is.

When NOT to use it:
- To read a file whose path you know: the read or glob tool is faster.
- To find one definition, such as a class or a label: use grep.
- To search within two or three files that you know: use read.
- When none of the agents listed below fits the task.

Usage notes:
1. Launch several agents at once where you can: put several calls into one message.
2. Do not do yourself what you have handed over. For a task in the background, wait until you are notified.
3. The agent gives you one result, which the user does not see: sum it up for the user. It carries a task_id with which you can resume the agent.
4. Every call starts with a fresh context, unless task_id resumes the same session. So a fresh prompt has to hold every detail, and say exactly what the agent is to return.
5. In general you can trust what an agent returns.
6. Say whether the agent is to write code or text or only to do research, and how it can verify its work.
7. Where the description of an agent says that it should be used proactively, use it without being asked.`

/**
 * Joined to the description only if the tool also offers the background parameter, so that the
 * model doesn't read about an option it can't set.
 */
export const backgroundDescription = `With background=true the agent is launched asynchronously and the call returns at once. The foreground is the default: use it when you need the result before you can go on. Use the background only for independent work that can run meanwhile. You are notified automatically when it is done.`

/**
 * Part of both notes below, because after either of them the caller is free to act while the
 * subagent is still at work.
 */
const noPollingNote =
  "DO NOT sleep, poll for progress, ask the task for status, or duplicate this task's work — avoid working with the same files or topics it is using."

/**
 * For the call that started the job. The notification it promises comes from notify in the task
 * tool, which is forked only in this case.
 */
export const BACKGROUND_STARTED = [
  "The task is working in the background. You will be notified automatically when it finishes.",
  noPollingNote,
  "Work on non-overlapping tasks, or briefly tell the user what you launched and end your response."
].join("\n")

/**
 * For a call whose prompt joined a job that was already running. That job is reported once, to the
 * call that started it.
 */
export const BACKGROUND_UPDATED = [
  "Additional context sent to the running background task.",
  "The task is still working in the background. You will be notified automatically when it finishes.",
  noPollingNote,
  "Work on non-overlapping tasks, or briefly tell the user what you sent and end your response."
].join("\n")

interface Output {
  readonly sessionID: string
  readonly state: "running" | "completed" | "error"
  /**
   * Set for background tasks; a result in the foreground goes without, and its line is then left
   * out.
   */
  readonly summary?: string
  readonly text: string
}

/** Includes the id of the subagent's session, so that the caller can resume it. */
export function renderOutput({ sessionID, state, summary, text }: Output) {
  // Only an error changes the tag, so a running task has its progress note where a completed one
  // has its answer. The task tool renders errors only in reports from the background, since a
  // failure in the foreground becomes a ToolCallError.
  const tag = state === "error" ? "task_error" : "task_result"
  return [
    `<task id="${sessionID}" state="${state}">`,
    ...(summary === undefined ? [] : [`<summary>${summary}</summary>`]),
    `<${tag}>`,
    text,
    `</${tag}>`,
    "</task>"
  ].join("\n")
}
