import { type Accessor, createContext, useContext } from "solid-js"
import type { Approval } from "#renderer/workbench/approval/approval-controller.ts"

/** The approval state of the visible conversation. */
export const ApprovalContext = createContext<Accessor<Approval | undefined>>(() => undefined)

export const useApproval = () => useContext(ApprovalContext)
