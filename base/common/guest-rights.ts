import { soundsLikeSecret } from './sensitive-project-path';

/** What people call their secrets besides: guests see none of these files either. */
const SECRET_NAMES: readonly RegExp[] = [
  /^\.(?:envrc|dev\.vars|git-credentials|pgpass|htpasswd)(?:\.|$)/,
  /\.env$/,
  /^(?:.+[._-])?(?:secrets?|tokens?|credentials?|passwords?)(?:[._-].+)?\.(?:txt|csv|env)$/,
  /^(?:secrets?|credentials?|passwords?)$/,
];

/**
 * Whoever shares a project shares its chats, not the computer. The host is the account whose desktop
 * a chat works on; everybody else is a guest there, and this table says what he may do.
 */
export type GuestRuling = 'allow' | 'ask' | 'refuse';

export type GuestDeed =
  /** Look at changes and files. */
  | 'read'
  /** Look at what may hold a secret, and at git's own files. */
  | 'read_secret'
  /** Stage and commit. */
  | 'record'
  /** Revert, delete, switch branches, push. */
  | 'change_checkout'
  /** Learn where the chat works, which makes it a worktree when it has no place yet. */
  | 'find_place'
  /** Get the chat a worktree of its own; where it has one, learn which. */
  | 'make_place'
  /** Let the chat work in a worktree that is named. */
  | 'choose_place'
  /** Whatever else may come. */
  | 'other';

export type GuestPlace =
  /** The chat has not worked anywhere yet. */
  | 'none'
  /** A worktree of the chat that was made for a guest, without what the host had not committed. */
  | 'guest_worktree'
  /** Any other worktree of the chat. */
  | 'chat_worktree'
  /** The project's own folder, where the chat works. */
  | 'project_folder'
  /** Whatever does not belong to the chat. */
  | 'elsewhere';

const PLACES = ['none', 'guest_worktree', 'chat_worktree', 'project_folder', 'elsewhere'] as const;

const RULINGS: Record<GuestDeed, readonly GuestRuling[]> = {
  read: ['refuse', 'allow', 'allow', 'allow', 'refuse'],
  read_secret: ['refuse', 'allow', 'refuse', 'refuse', 'refuse'],
  record: ['refuse', 'allow', 'allow', 'refuse', 'refuse'],
  change_checkout: ['refuse', 'ask', 'ask', 'refuse', 'refuse'],
  find_place: ['allow', 'allow', 'allow', 'allow', 'refuse'],
  make_place: ['allow', 'allow', 'allow', 'refuse', 'refuse'],
  choose_place: ['refuse', 'allow', 'allow', 'refuse', 'refuse'],
  other: ['refuse', 'ask', 'ask', 'ask', 'refuse'],
};

export const rulingForGuest = (deed: GuestDeed, place: GuestPlace): GuestRuling =>
  RULINGS[deed][PLACES.indexOf(place)] ?? 'refuse';

/**
 * What reading a file is, by its path in the checkout. What git ignores is nobody else's, but for
 * packages, which anybody can install.
 */
export function deedOfReading(path: string, isIgnored = false): 'read' | 'read_secret' {
  // Some file systems take small letters for capital ones.
  const parts = path.toLowerCase().split(/[\\/]/);
  const isSecret =
    parts.includes('.git') ||
    (isIgnored && !parts.includes('node_modules')) ||
    SECRET_NAMES.some((form) => form.test(parts.at(-1) ?? '')) ||
    soundsLikeSecret(parts.join('/'));
  return isSecret ? 'read_secret' : 'read';
}

/** What the host is told of a change to what git ignores. */
export const SHOWN_TO_GUESTS = 'Guests of this chat can read files that git does not ignore.';

/** Which files stay hidden from a guest. */
export const isHiddenFromGuest = (path: string, place: GuestPlace, isIgnored = false): boolean =>
  rulingForGuest(deedOfReading(path, isIgnored), place) !== 'allow';

/** What may happen on a desktop without a question is for its own user to say. */
export const permissionModeFor = <Mode extends string>(
  isGuest: boolean,
  chosen: Mode,
): Mode | 'ask_first' => (isGuest ? 'ask_first' : chosen);
