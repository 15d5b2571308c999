import { soundsLikeSecret } from './sensitive-project-path';

/** Further names of files that may contain secrets, and that are therefore hidden from collaborators. */
const SECRET_NAMES: readonly RegExp[] = [
  /^\.(?:envrc|dev\.vars|git-credentials|pgpass|htpasswd)(?:\.|$)/,
  /\.env$/,
  /^(?:.+[._-])?(?:secrets?|tokens?|credentials?|passwords?)(?:[._-].+)?\.(?:txt|csv|env)$/,
  /^(?:secrets?|credentials?|passwords?)$/,
];

/**
 * The answer to what a collaborator wants to do on the host's computer. The host is the user on whose computer a chat
 * works. Everyone else who takes part is a collaborator: they share the chat, but not the computer.
 */
export type GuestPermission = 'allow' | 'ask' | 'refuse';

export type GuestAction =
  /** View changes and files. */
  | 'read'
  /** View files that may contain secrets, and git's own files. */
  | 'read_secret'
  /** Stage and commit. */
  | 'record'
  /** Revert, delete, switch branches, push. */
  | 'change_checkout'
  /** Learn where the chat works. If it has no place yet, this creates a worktree for it. */
  | 'find_place'
  /** Create a worktree for the chat, or learn which one it has. */
  | 'make_place'
  /** Let the chat work in a given worktree. */
  | 'choose_place'
  /** Anything else. */
  | 'other';

export type GuestPlace =
  /** The chat has not worked anywhere yet. */
  | 'none'
  /** A worktree of the chat that was created for a collaborator, without the host's uncommitted changes. */
  | 'guest_worktree'
  /** Any other worktree of the chat. */
  | 'chat_worktree'
  /** The project folder, if the chat works there. */
  | 'project_folder'
  /** Any folder that doesn't belong to the chat. */
  | 'elsewhere';

const PLACES = ['none', 'guest_worktree', 'chat_worktree', 'project_folder', 'elsewhere'] as const;

const RULINGS: Record<GuestAction, readonly GuestPermission[]> = {
  read: ['refuse', 'allow', 'allow', 'allow', 'refuse'],
  read_secret: ['refuse', 'allow', 'refuse', 'refuse', 'refuse'],
  record: ['refuse', 'allow', 'allow', 'refuse', 'refuse'],
  change_checkout: ['refuse', 'ask', 'ask', 'refuse', 'refuse'],
  find_place: ['allow', 'allow', 'allow', 'allow', 'refuse'],
  make_place: ['allow', 'allow', 'allow', 'refuse', 'refuse'],
  choose_place: ['refuse', 'allow', 'allow', 'refuse', 'refuse'],
  other: ['refuse', 'ask', 'ask', 'ask', 'refuse'],
};

export const permissionForGuest = (action: GuestAction, place: GuestPlace): GuestPermission =>
  RULINGS[action][PLACES.indexOf(place)] ?? 'refuse';

/**
 * Returns which kind of action the reading of a file is, judging by the file's path in the checkout. Files that git
 * ignores count as secret, except for installed packages, which anybody can get.
 */
export function classifyFileRead(path: string, isIgnored = false): 'read' | 'read_secret' {
  // Some file systems don't distinguish upper case from lower case.
  const parts = path.toLowerCase().split(/[\\/]/);
  const isSecret =
    parts.includes('.git') ||
    (isIgnored && !parts.includes('node_modules')) ||
    SECRET_NAMES.some((pattern) => pattern.test(parts.at(-1) ?? '')) ||
    soundsLikeSecret(parts.join('/'));
  return isSecret ? 'read_secret' : 'read';
}

/** The warning that the host sees before a change to what git ignores. */
export const IGNORE_CHANGE_WARNING = 'Guests of this chat can read files that git does not ignore.';

/** Returns whether a file is hidden from a collaborator. */
export const isHiddenFromGuest = (path: string, place: GuestPlace, isIgnored = false): boolean =>
  permissionForGuest(classifyFileRead(path, isIgnored), place) !== 'allow';

/**
 * Returns the permission mode for a step. Only the host may choose to allow steps without a question, so a
 * collaborator's steps always need permission.
 */
export const permissionModeFor = <Mode extends string>(
  isGuest: boolean,
  chosen: Mode,
): Mode | 'ask_first' => (isGuest ? 'ask_first' : chosen);
