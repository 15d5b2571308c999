import { doesPathSuggestSecret } from './sensitive-project-path';

/** Names of files that may contain secrets, in addition to those that `doesPathSuggestSecret` recognizes. */
const SECRET_NAMES: readonly RegExp[] = [
  /^\.(?:envrc|dev\.vars|git-credentials|pgpass|htpasswd)(?:\.|$)/,
  /\.env$/,
  /^(?:.+[._-])?(?:secrets?|tokens?|credentials?|passwords?)(?:[._-].+)?\.(?:txt|csv|env)$/,
  /^(?:secrets?|credentials?|passwords?)$/,
];

/**
 * Whether an action of a collaborator on the host's computer is allowed, needs the host's permission, or is refused.
 * The host is the user on whose computer a chat works. All other participants are collaborators.
 */
export type CollaboratorPermission = 'allow' | 'ask' | 'refuse';

export type CollaboratorAction =
  /** The collaborator views changes or files. */
  | 'read'
  /** The collaborator reads files that may contain secrets, including all files in the `.git` folder. */
  | 'read_secret'
  /** The collaborator stages or commits files. */
  | 'record'
  /** The collaborator reverts files, switches branches, fetches, pulls or pushes. */
  | 'change_checkout'
  /**
   * The collaborator's agent requests the folder in which the chat works. If the chat has no folder yet, a worktree is
   * created.
   */
  | 'find_place'
  | 'make_place'
  /** The collaborator chooses the worktree in which the chat works. */
  | 'choose_place'
  /** Anything else. */
  | 'other';

export type ChatFolderKind =
  | 'none'
  /** A worktree that was created for a collaborator. It contains none of the host's uncommitted changes. */
  | 'guest_worktree'
  /** A chat's worktree. It may contain uncommitted changes of the user who hosts the chat. */
  | 'chat_worktree'
  | 'project_folder'
  | 'elsewhere';

const PLACES = ['none', 'guest_worktree', 'chat_worktree', 'project_folder', 'elsewhere'] as const;

const RULINGS: Record<CollaboratorAction, readonly CollaboratorPermission[]> = {
  read: ['refuse', 'allow', 'allow', 'allow', 'refuse'],
  read_secret: ['refuse', 'allow', 'refuse', 'refuse', 'refuse'],
  record: ['refuse', 'allow', 'allow', 'refuse', 'refuse'],
  change_checkout: ['refuse', 'ask', 'ask', 'refuse', 'refuse'],
  find_place: ['allow', 'allow', 'allow', 'allow', 'refuse'],
  make_place: ['allow', 'allow', 'allow', 'refuse', 'refuse'],
  choose_place: ['refuse', 'allow', 'allow', 'refuse', 'refuse'],
  other: ['refuse', 'ask', 'ask', 'ask', 'refuse'],
};

export const getCollaboratorPermission = (
  action: CollaboratorAction,
  folderKind: ChatFolderKind,
): CollaboratorPermission => RULINGS[action][PLACES.indexOf(folderKind)] ?? 'refuse';

/**
 * Returns `read_secret` for files that may contain secrets, and `read` for all others. Files that git ignores count as
 * secret, except for installed packages, which everybody can download. `path` is relative to the checkout.
 */
export function classifyFileRead(path: string, isIgnoredByGit = false): 'read' | 'read_secret' {
  // Converts the path to lower case, because some file systems ignore case.
  const parts = path.toLowerCase().split(/[\\/]/);
  const isSecret =
    parts.includes('.git') ||
    (isIgnoredByGit && !parts.includes('node_modules')) ||
    SECRET_NAMES.some((pattern) => pattern.test(parts.at(-1) ?? '')) ||
    doesPathSuggestSecret(parts.join('/'));
  return isSecret ? 'read_secret' : 'read';
}

/** The warning that the host sees before a change to git's ignore rules. */
export const IGNORE_CHANGE_WARNING =
  'This change may let collaborators read private files that Git currently ignores.';

/** Returns whether a file is hidden from a collaborator. */
export const isHiddenFromCollaborator = (
  path: string,
  folderKind: ChatFolderKind,
  isIgnoredByGit = false,
): boolean =>
  getCollaboratorPermission(classifyFileRead(path, isIgnoredByGit), folderKind) !== 'allow';

/**
 * Returns the permission mode for an agent's work: the chosen mode, or always "ask_first" if the work is for a
 * collaborator.
 */
export const getPermissionMode = <Mode extends string>(
  isCollaborator: boolean,
  chosenMode: Mode,
): Mode | 'ask_first' => (isCollaborator ? 'ask_first' : chosenMode);
