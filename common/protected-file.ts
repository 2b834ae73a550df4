// Recognizes files that contain secrets, and those that other programs run automatically.

const SECRET_FOLDERS = /^(\.(ssh|gnupg|aws|azure|kube|docker|password-store|git|kestrune)|gcloud|keychains?)$/
const SECRET_NAMES = [
  /\.env(\.|rc$|$)/,
  /^[._]?(netrc|pgpass|my\.cnf|npmrc|yarnrc(\.yml)?|pypirc|git-credentials|gitconfig|htpasswd|dockercfg|renviron)$/,
  /^(id_(rsa|dsa|ecdsa|ed25519)|kestrune\.jsonc?$)/,
  /\.(pem|key|p8|p12|pfx|jks|keystore|kdbx?|ppk|asc|gpg|pgp|ovpn)$/,
  /(?<![a-z])(secrets?|credentials?|passwords?|passwd|(access|api|auth)[_-]?(keys?|tokens?))(?![a-z])/,
  /密码(?!学)|口令|密钥|私钥/
]

/** Shells, editors, languages, build tools and sign-ins run these files or the programs that they name. */
const RUN_FOLDERS = [
  /^\.(agents|vscode|idea|devcontainer|husky|githooks|github|gitlab|ipython|jupyter|ssh|gnupg|aws|kube|docker)$/,
  /^(autostart|start menu|launch(agents|daemons)|systemd|cron\..*)$/,
  /^(renv|packrat|\.?venv|activate\.d)$/
]
const RUN_NAMES = [
  /^\.?(bash|z(sh)?|csh|tcsh|ksh)(rc|env|_?profile|_?login|_?logout|_aliases)$|^\.(profile|login|logout|inputrc)$/,
  /^\.(x(profile|initrc|session(rc)?)|tmux\.conf|screenrc|(gdb|lldb)init|pdbrc|ghci|irbrc|pryrc|envrc)$/,
  /^config\.(fish|nu)$|\.fish$|profile\.ps1$|^crontab$/,
  /^\.?latexmkrc$|^\.(rprofile|renviron|rdata|octaverc)$|^startup\.(m|jl)$|^(sys)?profile\.do$/,
  /^\.(g?vimrc|n?exrc|emacs|dir-locals\.el)$|\.code-workspace$|^skill\.md$/,
  /^(site|user)customize\.py$|^conftest\.py$|\.pth$|^activate(_this\.py|\.(bat|csh|nu|ps1|xsh))?$/,
  /\.config\.[cm]?[jt]s$|^\..*rc\.[cm]?js$|^\.(npmrc|yarnrc(\.yml)?)$/,
  /^\.(gitconfig|gitattributes|gitmodules|gitlab-ci\.yml|pre-commit-config\.yaml|tool-versions)$|^\.?mise\.toml$/
]

/** Later conversations take its text for instructions. */
const INSTRUCTION_NAMES = [/^agents\.md$/]
const SERVER_SETTING_NAMES = [/^config\.json$/]

/** Returns whether the file may contain passwords or keys. Smart approval never allows access to it. */
export const isApprovalProtectedPath = (path: string) => matches(path, [SECRET_FOLDERS], SECRET_NAMES)

/** Returns whether other programs run the file without being asked to. */
export const isRunAutomatically = (path: string) => matches(path, RUN_FOLDERS, RUN_NAMES)

/** Returns whether the agent follows the file in every conversation. */
export const isInstructionFile = (path: string) => matches(path, [], INSTRUCTION_NAMES)

/** Returns whether a change to the file could do more than was approved. Smart approval never allows it. */
export const isUsedAutomatically = (path: string) =>
  isRunAutomatically(path) || isInstructionFile(path) || matches(path, [], SERVER_SETTING_NAMES)

function matches(path: string, folders: readonly RegExp[], names: readonly RegExp[]) {
  const segments = normalizeFileNames(path).split("/")
  const name = segments.findLast((segment) => segment !== "" && segment !== ".") ?? ""
  return (
    segments.some((segment) => folders.some((pattern) => pattern.test(segment))) ||
    names.some((pattern) => pattern.test(name))
  )
}

/**
 * Normalizes the names in a path as file systems do: some ignore case, invisible characters, Unicode forms, and dots,
 * spaces or a stream's type at the end.
 */
export const normalizeFileNames = (path: string) => path.split(/[\\/]/).map(normalizeName).join("/")

const normalizeName = (segment: string) =>
  segment === ".."
    ? segment
    : segment
        .normalize("NFKC")
        .replace(/\p{Default_Ignorable_Code_Point}/gu, "")
        .replace(/::\$\w+$/, "")
        .replace(/(?<=.)[. ]+$/, "")
        .toLowerCase()
