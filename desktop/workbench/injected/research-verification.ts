import type { Injected } from "./contract.ts"
import { verificationHints } from "./research/verification-hints.ts"

const read: Injected<"research-verification"> = () => verificationHints()
export default read
