import { messageOf } from '../../../../../base/common/message-of';
import { PublishPreparationError } from './github-publish-state';
import { GitBranchSyncError } from './push';

/** How git says that the other side has newer commits, that it has rules, or that it is out of reach. */
export const HAS_NEWER_COMMITS =
  /non-fast-forward|fetch first|cannot lock ref .* is at|reference already exists|failed to push some refs[\s\S]*behind/i;
export const IS_PROTECTED = /GH006|GH013|protected branch|repository rule violations/i;
export const IS_UNREACHABLE =
  /timed out|timeout|could not resolve|unable to access|could not connect|connection.*(?:reset|refused)/i;

/**
 * How git and `gh` say that the connection to a remote broke, or that there was none. Vostrel Git gives no
 * credential until the agent runtime is back at the cloud service.
 */
const IS_CUT_OFF =
  /no credential for this repository: AUTHENTICATION_REQUIRED|error connecting to api|(?:Get|Post) "https:\/\/api\.|(?:unable to access|RPC failed|ssh:)[\s\S]*(?:not resolve|(?:not|n't|to) connect|timed out|connection (?:refused|reset)|recv (?:error|failure)|send failure|empty reply|SYSCALL|unexpected eof)/i;

/** What may pass by itself; the first that fits counts. */
const TROUBLES: [pattern: RegExp, text: string][] = [
  [IS_CUT_OFF, 'The remote could not be reached. Check your connection, then try again.'],
  [
    /(?:API|secondary) rate limit|returned error: 429|^HTTP 429|\(HTTP 429\)$/,
    'The remote takes no more requests from you for now. Try again in a few minutes.',
  ],
  [
    /returned error: 5\d\d|^HTTP 5\d\d|\(HTTP 5\d\d\)$/,
    'The remote has trouble answering. Try again in a few minutes.',
  ],
];

/** In the user's words, what keeps a remote from answering; null where git or `gh` say something else. */
export const explainTrouble = (words: string): string | null =>
  TROUBLES.find(([pattern]) => pattern.test(words))?.[1] ?? null;

/** Git itself says no more when a hook has ended the push; what the hook has said stands before. */
const IS_REFUSED_BY_HOOK =
  /^(?![\s\S]*(?: ! \[|fatal:|RPC failed|remote:))([\s\S]*)error: failed to push some refs/;

/** Git would ask for it, where there was a terminal. */
const NEEDS_SIGN_IN = /(?:could not read (?:Username|Password)|Authentication failed) for '(.+)'/;

/** Credentials of the GitHub App are for one address, and git follows no other with them. */
const HAS_MOVED = /unable to access '(.+?)\/?': The requested URL returned error: 30[1278]/;

const IS_GONE = /repository '(.+)' not found|Repository with the name '(.+)'/;

/** Hosts say the same of a repository that nobody has, and of one that is not for this user. */
export function explainMissingRepository(words: string): string | null {
  const [, moved] = HAS_MOVED.exec(words) ?? [];
  if (moved) {
    return `${moved} has moved. Run git remote set-url origin with its new address, then try again.`;
  }
  const [, address, name] = IS_GONE.exec(words) ?? [];
  const missing = address ?? name;
  return missing
    ? `There is no repository ${missing} that you can see. If it has moved, run git remote set-url origin with its new address.`
    : null;
}

/** GitHub says before what its rules want instead. */
const WANTED_BY_RULES = /^remote: (?:error: |- )(?!GH0)(.+?)\s*$/gm;

const MAY_NOT_PUSH = /Permission to (\S+?)(?:\.git)? denied to (\S+?)\.?\s/;

/** So GitHub says that its App may only read there, or that nobody can push any more. */
const IS_READ_ONLY: [pattern: RegExp, text: string][] = [
  [
    /archived so it is read-only/,
    'This repository is archived, so nobody can push to it. Its owner can unarchive it on GitHub.',
  ],
  [
    /Write access to repository not granted/,
    'You may read this repository, but not push to it. Ask its owner for write access, for the GitHub App as well if you use it.',
  ],
];

/** A branch that was renamed since, or that began at another: git leaves open where it belongs. */
const FOLLOWS_ANOTHER = /does not match\s+the name of your current branch[\s\S]*?HEAD:(\S+)/;

/** How git says which branch, such as "a", leaves no room for one named "a/b". */
export const IS_NAMED_LIKE_A_FOLDER = /'refs\/heads\/([^']+)' exists; cannot create/;

const MOST_LINES = 20;

/** The end of what a hook has printed before it refused. */
function printedByHook(error: unknown): string {
  let printed = error;
  while (printed instanceof Error) printed = printed.cause;
  return typeof printed === 'string'
    ? printed.trim().split('\n').slice(-MOST_LINES).join('\n')
    : '';
}

export const PUSH_REFUSED = 'A hook of this project refused the push.';

/** Null where it was no hook. Asked first: a hook's words can be about anything. */
export function explainHook(error: unknown): string | null {
  const hook = IS_REFUSED_BY_HOOK.exec(messageOf(error));
  if (!hook) return null;
  const said = [printedByHook(error), hook[1]?.trim()].filter(Boolean).join('\n');
  return `${PUSH_REFUSED} ${said || 'Push in a terminal to see why.'}`;
}

/** For whoever pushes a chat's branch, which others can change there as well. */
export const explainBranchPush = (branch: string) => (error: unknown) => {
  const refusal = explainHook(error);
  if (refusal) throw new Error(refusal);
  const words = messageOf(error);
  const known = explainTrouble(words) ?? explainMissingRepository(words);
  if (known) throw new Error(known);
  const [, address] = NEEDS_SIGN_IN.exec(words) ?? [];
  if (address) {
    throw new Error(
      `Git has no sign-in for ${address} that it can use here. Run git push in a terminal once, with a credential helper of git that remembers it.`,
    );
  }
  const [, repository, user] = MAY_NOT_PUSH.exec(words) ?? [];
  if (repository) {
    throw new Error(
      `${user} may not push to ${repository}. Ask its owner for write access, or let origin lead to a fork of your own.`,
    );
  }
  const [, readOnly] = IS_READ_ONLY.find(([pattern]) => pattern.test(words)) ?? [];
  if (readOnly) throw new Error(readOnly);
  if (IS_PROTECTED.test(words)) {
    const wanted = [...words.matchAll(WANTED_BY_RULES)].map(([, rule]) => rule);
    throw new Error(['The rules of the repository refuse this push.', ...wanted].join(' '));
  }
  const [, followed] = FOLLOWS_ANOTHER.exec(words) ?? [];
  if (followed) {
    throw new Error(
      `${branch} follows ${followed} on the remote. Ask the agent to push it there, or under its own name.`,
    );
  }
  const [, taken] = IS_NAMED_LIKE_A_FOLDER.exec(words) ?? [];
  if (taken) {
    throw new Error(
      `The remote has a branch ${taken}, which leaves no room for ${branch}. Rename or delete it there, then try again.`,
    );
  }
  if (!HAS_NEWER_COMMITS.test(words)) throw error;
  throw new Error(
    `The remote has commits of ${branch} that are missing here. Ask the agent to merge them, then try again.`,
  );
};

/** Git's own words, told in the user's; the first that fits counts. */
const KNOWN: [pattern: RegExp, code: string, text: string][] = [
  [
    HAS_NEWER_COMMITS,
    'GITHUB_PUSH_REJECTED',
    'GitHub has newer commits. Update your branch before publishing. Your changes are saved locally.',
  ],
  [
    IS_PROTECTED,
    'GITHUB_PUSH_PROTECTED',
    'GitHub branch rules rejected the upload. Follow the repository’s pull request requirements before publishing.',
  ],
  [
    /authentication failed|permission denied|denied to|write access.*not granted|could not read Username|repository not found/i,
    'GITHUB_PUSH_AUTH_FAILED',
    'Git could not access this GitHub repository. Check the account used by Git push and its repository write access. Your changes are saved locally.',
  ],
  [
    IS_UNREACHABLE,
    'GITHUB_PUSH_NETWORK_FAILED',
    'Git could not complete the upload because of a connection error. Check your connection and click Publish again.',
  ],
];

/** Why a push failed, in words that the user can act on. */
export function publishSyncError(
  error: unknown,
  host: 'GitHub' | 'Vostrel Git' = 'GitHub',
): PublishPreparationError {
  if (error instanceof PublishPreparationError) return error;
  const tell = (code: string, text: string) =>
    new PublishPreparationError(code, text.replace(/\bGitHub\b/g, host));
  if (error instanceof GitBranchSyncError && error.phase === 'verify') {
    return tell(
      'GITHUB_PUSH_VERIFICATION_FAILED',
      'Changes were uploaded to GitHub, but local upload verification failed. Click Publish to retry verification.',
    );
  }
  const message = messageOf(error);
  const [, code, text] = KNOWN.find(([pattern]) => pattern.test(message)) ?? [
    message,
    'GITHUB_PUSH_FAILED',
    'Git could not synchronize this branch with GitHub. Your changes are saved locally. Check Git push from this workspace for details.',
  ];
  return tell(code, text);
}
