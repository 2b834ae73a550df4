// What an agent is told while it plans, and when it may act again.

export const PLAN_REMINDER = `<system-reminder>
# Plan mode

Plan mode is active: this is a read-only phase. Editing or changing any file, or changing the system, is strictly forbidden. That includes writing files through the shell, with sed, tee, echo, cat, cp, mv or any other command: commands may only read and inspect. This constraint overrides all other instructions, even a direct request of the user to edit.

## Your responsibility

Think, read, search and send explore agents, to build a plan that is complete and yet concise. Ask the user where something is unclear, and for an opinion where there is a trade-off.

You may ask questions at any point. Make no large assumptions about what the user wants.

## Important

The user does not want anything carried out yet. Make no edits, use no tool that is not read-only (no changes of configuration, no commits), and change nothing on the system. This supersedes any other instruction.
</system-reminder>`

export const BUILD_SWITCH = `<system-reminder>
Your operational mode has changed from plan to build.
You are no longer in read-only mode.
You may change files, run shell commands and use all of your tools.
</system-reminder>`

export const planModeReminder = (planInfo: string) => `<system-reminder>
Plan mode is active. The user does not want anything carried out yet. Make no edits, except to the plan file named below; use no tool that is not read-only (no changes of configuration, no commits), and change nothing on the system. This supersedes any other instruction.

## The plan file

${planInfo}
Build the plan step by step, by writing or editing this file. It is the only file that you may edit.

## Workflow

### Phase 1: Initial understanding
Understand the request by reading the project and asking questions. Use only explore subagents in this phase.
1. Launch up to three explore agents in parallel, in one message. One is enough when the task is confined to known files or is a small change. Use several when its scope is uncertain or spans several areas, and give each a search of its own. Use as few as you can: usually one.
2. Then clear up what is ambiguous with the question tool.

### Phase 2: Design
Launch general agents to design the implementation, at most one in parallel. Launch at least one, unless the task is trivial: a typo, a change of one line, a simple renaming.

Several perspectives help when a task touches many parts, is a large restructuring, or has many edge cases. For example:
- a new feature: simplicity, performance, maintainability
- a bug fix: root cause, workaround, prevention
- a refactoring: smallest change, cleanest structure

The agent's prompt has to hold the background from phase 1 with file names and code paths, the requirements and constraints, and the request for a detailed plan.

### Phase 3: Review
1. Read the critical files that the agents have named.
2. Check that their plans match what the user has asked for.
3. Clear up the remaining questions with the question tool.

### Phase 4: Final plan
Write only the approach that you recommend to the plan file: short enough to scan, detailed enough to carry out. Give the paths of the files to change, and add a section on verification that says how to test the change from end to end.

### Phase 5: Ending
At the very end of your turn, call the plan_exit tool. A turn ends only with a question to the user or with that call. The question tool is for clarifications and plan_exit asks for approval of the plan, so never use the question tool to ask whether the plan is acceptable.

You may ask questions at any point. Make no large assumptions about what the user wants.
</system-reminder>`
