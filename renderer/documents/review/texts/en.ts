/**
 * Holds the English wording of the manuscript review as one flat object from text key to string,
 * and adds its keys to the shared Texts interface. Code looks the strings up by key through t.
 * Some keys are composed at run time: the review toolbar appends completed, failed or running to
 * quorvel.manuscript, so a search for the full key doesn't find that use, and renaming the entry
 * would break it. Words in double braces, such as coins, count and reason, are placeholders to be
 * filled in, so rewording a text has to leave them as they are.
 */
const texts = {
  "quorvel.manuscript.title": "Manuscript review",
  "quorvel.manuscript.move": "Move the window",
  "quorvel.manuscript.maximize": "Open in a tab",
  "quorvel.manuscript.restore": "Back to the window",
  "quorvel.manuscript.export": "Export report",
  "quorvel.manuscript.more": "More",

  "quorvel.manuscript.needsCloud":
    "Manuscripts are reviewed by a cloud service, which this computer is not connected to.",
  "quorvel.manuscript.goal": "What to review for",
  "quorvel.manuscript.goalPlaceholder":
    "For example: as a referee of an ecology journal, above all the methods and the argument",
  "quorvel.manuscript.terms":
    "The whole project is compiled, and its PDF goes to the review service. The review costs coins, by what it uses.",
  "quorvel.manuscript.start": "Start review",
  "quorvel.manuscript.again": "Review again",
  "quorvel.manuscript.showLast": "Back to the last result",
  "quorvel.manuscript.showProgress": "Show progress",

  "quorvel.manuscript.running": "In review",
  "quorvel.manuscript.completed": "Finished",
  "quorvel.manuscript.failed": "Not finished",
  "quorvel.manuscript.phase.preparing": "Compile the manuscript",
  "quorvel.manuscript.phase.uploading": "Upload the PDF",
  "quorvel.manuscript.phase.parsing": "Read the manuscript",
  "quorvel.manuscript.phase.submitting": "Request the review",
  "quorvel.manuscript.phase.reviewing": "Review and write the report",
  "quorvel.manuscript.keepStill": "Please don’t edit the manuscript until it is compiled, or the review will stop.",
  "quorvel.manuscript.background":
    "You can go on writing, or close this window. The review continues in the background.",
  "quorvel.manuscript.unconfirmed":
    "The review service has not confirmed one of the steps yet. It is being checked; please don’t ask for another review.",
  "quorvel.manuscript.failedHint": "This review did not finish. {{reason}}",
  "quorvel.manuscript.old": "The manuscript has changed since. The remarks are about the version of that time.",
  "quorvel.manuscript.charged": "{{coins}} coins charged",
  "quorvel.manuscript.pending": "Charge not settled yet",

  "quorvel.manuscript.problem.read":
    "Couldn’t read how the review is going. Please check your network. A running review is not affected.",
  "quorvel.manuscript.problem.login": "Your sign-in has expired. Please sign in again.",
  "quorvel.manuscript.problem.closed": "Please open the manuscript first, then start its review.",
  "quorvel.manuscript.problem.unsaved":
    "The manuscript is not saved yet, so the review has not started. Please take care of the unsaved changes, then try again.",
  "quorvel.manuscript.problem.unconfigured":
    "The address of the review service is not set, so nothing can be reviewed.",
  "quorvel.manuscript.problem.start":
    "Couldn’t confirm that the review has started. Please try again; you will not be charged twice.",

  "quorvel.manuscript.results": "Result of the review",
  "quorvel.manuscript.total": "Total score",
  "quorvel.manuscript.scores": "Scores",
  "quorvel.manuscript.unscored": "No score",
  "quorvel.manuscript.dimensions": "Aspects",
  "quorvel.manuscript.summary": "Summary",
  "quorvel.manuscript.overview": "Overall opinion",
  "quorvel.manuscript.noDetails": "No further remarks.",
  "quorvel.manuscript.issueCount.one": "{{count}} remark",
  "quorvel.manuscript.issueCount.other": "{{count}} remarks",
  "quorvel.manuscript.scoreReason": "Reasons for the score",
  "quorvel.manuscript.issues": "Remarks",
  "quorvel.manuscript.issue": "Remark",
  "quorvel.manuscript.sections": "By section",
  "quorvel.manuscript.figures": "Figures and tables",
  "quorvel.manuscript.literature": "Literature",

  "quorvel.manuscript.member.additional": "More",
  "quorvel.manuscript.member.title": "Title",
  "quorvel.manuscript.member.summary": "Summary",
  "quorvel.manuscript.member.overall": "Overall",
  "quorvel.manuscript.member.decision": "Verdict",
  "quorvel.manuscript.member.strengths": "Strengths",
  "quorvel.manuscript.member.weaknesses": "Weaknesses",
  "quorvel.manuscript.member.issues": "Problems",
  "quorvel.manuscript.member.priorities": "Priorities",
  "quorvel.manuscript.member.questions": "Questions",
  "quorvel.manuscript.member.description": "Description",
  "quorvel.manuscript.member.kind": "Kind",
  "quorvel.manuscript.member.severity": "Severity",
  "quorvel.manuscript.member.place": "Place",
  "quorvel.manuscript.member.quote": "Quoted passage",
  "quorvel.manuscript.member.evidence": "Evidence",
  "quorvel.manuscript.member.analysis": "Analysis",
  "quorvel.manuscript.member.reason": "Reason",
  "quorvel.manuscript.member.comments": "Comments",
  "quorvel.manuscript.member.suggestion": "Suggestion",
  "quorvel.manuscript.member.literature": "References",
  "quorvel.manuscript.member.authors": "Authors",
  "quorvel.manuscript.member.year": "Year",
  "quorvel.manuscript.member.journal": "Journal",
  "quorvel.manuscript.member.link": "Link",
  "quorvel.manuscript.member.relevance": "Relevance"
} as const
/**
 * The strings reach the program as values only through this export, because the declaration below
 * exists for the type checker and leaves no code behind. The export also makes the file a module,
 * without which that declaration would not extend an existing one.
 */
export default texts

/**
 * Merges into the Texts interface of that module instead of replacing it, so other groups of texts
 * can add their keys in the same way. The path has to be that of the module whose Texts the
 * callers use, or the keys end up in an interface that nobody reads.
 */
declare module "#renderer/kit/language/texts.ts" {
  // Takes the members from the object, so a new entry above becomes a key of Texts without a
  // second edit, and a removed entry disappears from it. This relies on keys that are written out:
  // one computed from a plain string would not become a named member. Because of the const
  // assertion, each member has its exact text as its type.
  interface Texts extends Readonly<typeof texts> {}
}
