/*
 * Returns just the result of `verificationHints`, which the full reading includes as one part.
 */
import type { Injected } from "#desktop/workbench/injected/contract.ts"
import { verificationHints } from "#desktop/workbench/injected/research/verification-hints.ts"

const read: Injected<"research-verification"> = () => verificationHints()
export default read
