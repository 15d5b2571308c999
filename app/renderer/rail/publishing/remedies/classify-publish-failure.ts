/**
 * Maps the error text of a failed publish to the kind of help that fits it. The text is tested
 * against an ordered list of case-insensitive patterns, and the first match decides, so narrow
 * patterns have to stand before broader ones. For example, “Connect the Vostrel GitHub App or
 * update its repository access” would become `github-auth` if that rule came before
 * `github-access`.
 */
type PublishRemedyKind =
  | 'wait'
  | 'support'
  | 'github-cli'
  | 'billing'
  | 'github-access'
  | 'github-auth'
  | 'integrations'
  | 'github-setup'
  | 'retry'
  | 'workspace';

/** Rules that choose a remedy for a failed publish by its error text. The first match applies. */
const RULES: readonly [PublishRemedyKind | null, RegExp][] = [
  [null, /reconcile provider state/i],
  [
    'wait',
    /already publishing|already active for this project|wait for it to finish|wait for the current publish to finish|deployment request was cancelled/i,
  ],
  [
    'support',
    /GitHub App (?:integration|authorization|source acquisition) is not configured|GitHub App installation is required, but its setup URL is unavailable|Deployment provider authentication is unavailable/i,
  ],
  ['github-cli', /Install GitHub CLI/i],
  [
    'billing',
    /publish slot|project can be published|site limit has been reached|plan limit|upgrade your plan/i,
  ],
  [
    'github-access',
    /Connect the Vostrel GitHub App or update its repository access|^(?:deployment )?GitHub source (?:could not be resolved|is unavailable)\b/i,
  ],
  ['github-auth', /Connect the Vostrel GitHub App/i],
  [
    'integrations',
    /Connect GitHub|Connect a personal access token|GitHub authentication|GitHub CLI|gh auth login|another GitHub account|Git could not access this GitHub repository/i,
  ],
  ['github-setup', /GitHub App setup timed out/i],
  [
    'retry',
    /GitHub App installation could not be checked|Could not open GitHub App setup|Click Publish (?:to|again)|Check your connection and try again|^The disk is full|“Repair worktree”|^The publish was interrupted|^Git could not complete the upload because of a connection error|^Could not publish (?:to|from) Vostrel Git\./i,
  ],
  [
    'workspace',
    /GitHub branch rules rejected|GitHub source changed|remote does not match|different source provider|tracked GitHub branch|GitHub remote|branch.*upstream|push.*before publishing|GitHub has newer commits|local branch is behind|merge your changes|check out.*branch|file conflicts|project files|workspace.*unavailable/i,
  ],
];

/**
 * Null has two sources: the first rule, which matches but carries null and so ends the search, and
 * a text that matches no rule. Callers can't tell them apart. The patterns have no `g` flag, so
 * `test` keeps no position between calls.
 */
export const classifyPublishFailure = (text: string): PublishRemedyKind | null =>
  RULES.find(([_kind, pattern]) => pattern.test(text))?.[0] ?? null;
