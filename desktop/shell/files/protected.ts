// Recognizes files that contain secrets, and those that programs run automatically. Smart approval never allows access
// to them.

const SECRET_FOLDERS = /^(\.(ssh|gnupg|aws|azure|kube|docker|password-store|git|kestrune)|gcloud|keychains?)$/
const SECRET_NAMES = [
  /\.env(\.|rc$|$)/,
  /^[._]?(netrc|pgpass|my\.cnf|npmrc|yarnrc(\.yml)?|pypirc|git-credentials|gitconfig|htpasswd|dockercfg|renviron)$/,
  /^(id_(rsa|dsa|ecdsa|ed25519)|kestrune\.jsonc?$)/,
  /\.(pem|key|p8|p12|pfx|jks|keystore|kdbx?|ppk|asc|gpg|pgp|ovpn)$/,
  /(?<![a-z])(secrets?|credentials?|passwords?|passwd|(access|api|auth)[_-]?(keys?|tokens?))(?![a-z])/,
  /密码(?!学)|口令|密钥|私钥/
]

/** Shells, editors, languages and build tools run these files automatically, and agents follow their instructions. */
const ACTING_FOLDERS =
  /^(\.(agents|vscode|idea|devcontainer|husky|githooks|github|gitlab)|autostart|launch(agents|daemons)|systemd|cron\..*)$/
const ACTING_NAMES = [
  /^(agents|skill)\.md$/,
  /^\.?(bash|zsh|csh|tcsh|ksh)(rc|env|_?profile|_?login|_?logout|_aliases)$|^\.(profile|login|logout|inputrc)$/,
  /^config\.(fish|nu|json)$|profile\.ps1$|^crontab$/,
  /^\.?latexmkrc$|^\.(rprofile|rdata|octaverc|g?vimrc|n?exrc|emacs|dir-locals\.el)$|^startup\.(m|jl)$|^(sys)?profile\.do$/,
  /^(site|user)customize\.py$|^conftest\.py$|\.pth$/,
  /\.config\.[cm]?[jt]s$|^\..*rc\.[cm]?js$/,
  /^\.(gitattributes|gitmodules|gitlab-ci\.yml|pre-commit-config\.yaml|tool-versions)$|^\.?mise\.toml$/
]

/** Returns whether the file may contain passwords or keys. It must then neither be read nor changed. */
export const isApprovalProtectedPath = (path: string) => matches(path, SECRET_FOLDERS, SECRET_NAMES)

/** Returns whether the file is run or followed automatically. A change to it could do more than was approved. */
export const isActingPath = (path: string) => matches(path, ACTING_FOLDERS, ACTING_NAMES)

function matches(path: string, folders: RegExp, names: readonly RegExp[]) {
  const segments = path.split(/[\\/]/).map(asDisksSeeIt)
  const name = segments.findLast((segment) => segment !== "" && segment !== ".") ?? ""
  return segments.some((segment) => folders.test(segment)) || names.some((pattern) => pattern.test(name))
}

/**
 * Normalizes a name as file systems do: some ignore case, invisible characters, Unicode forms, and dots, spaces or a
 * stream's type at the end.
 */
const asDisksSeeIt = (segment: string) =>
  segment === ".."
    ? segment
    : segment
        .normalize("NFKC")
        .replace(/\p{Default_Ignorable_Code_Point}/gu, "")
        .replace(/::\$\w+$/, "")
        .replace(/(?<=.)[. ]+$/, "")
        .toLowerCase()
