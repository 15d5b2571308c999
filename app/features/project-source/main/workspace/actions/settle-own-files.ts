import { refuse } from '../../../../../shared/ipc-failure';
import type { OwnFilesAnswer } from '../../../contract/git-actions';
import { hasOtherHost } from '../../publishing/other-host';
import { readablePath } from '../checkpoints/checkpoint-git';
import { listOwnFiles, removeOwnFiles } from '../worktrees/own-files';

/** What a hook refuses is committed with the next press, of which the user has been asked already. */
const taken = new Map<string, ReadonlySet<string>>();

const keyOf = (name: string, version: string): string => `${name}\n${version}`;

/** The user's own files that leave this computer with a commit of the worktree, and only with his yes. */
export async function listUnaskedFiles(
  checkout: string,
  isSent = hasOtherHost,
): Promise<ReadonlyMap<string, string>> {
  const own = await listOwnFiles(checkout);
  if (own.size === 0 || !(await isSent(checkout))) return new Map();
  const agreed = taken.get(checkout);
  return new Map([...own].filter(([name, version]) => !agreed?.has(keyOf(name, version))));
}

interface Settled {
  /** About which the user has to be asked first. */
  unasked: string[];
  /** Whether the user's own files were taken out of the worktree. */
  hasLeftOut: boolean;
  /** A sentence for the user; empty where all originals are still there. */
  note: string;
}

interface CommitExtent {
  /** Only these are committed. */
  staged?: readonly string[];
  /** Whether the commit can get to another host than Vostrel Git. */
  isSent?: typeof hasOtherHost;
}

/**
 * Before a commit: does with the user's own files what he has said. The caller holds the checkout's lock.
 */
export async function settleOwnFiles(
  checkout: string,
  answer: OwnFilesAnswer | undefined,
  { staged, isSent }: CommitExtent = {},
): Promise<Settled> {
  const settled: Settled = { unasked: [], hasLeftOut: false, note: '' };
  const found = [...(await listUnaskedFiles(checkout, isSent))].filter(
    ([name]) => !staged || staged.includes(readablePath(name)),
  );
  const names = found.map(([name]) => readablePath(name));
  if (names.length === 0) return settled;
  if (!answer || names.some((name) => !answer.names.includes(name))) {
    return { ...settled, unasked: names };
  }
  if (answer.takesAlong) {
    const agreed = found.map(([name, version]) => keyOf(name, version));
    taken.set(checkout, new Set([...(taken.get(checkout) ?? []), ...agreed]));
    return settled;
  }
  const lost = (await removeOwnFiles(checkout, new Map(found))).map(readablePath);
  const note =
    lost.length > 0
      ? `Your project folder no longer has the same ${lost.join(', ')}: git stash list has what was left out.`
      : '';
  return { ...settled, hasLeftOut: true, note };
}

/** How a commit is put off that the user has to be asked about. */
export const askAboutOwnFiles = (ownFiles: string[]) => ({
  ...refuse(
    `These files came from your project folder, and this chat hasn't changed them: ${ownFiles.join(', ')}. Say first whether they go along.`,
    'OWN_FILES',
  ),
  ownFiles,
});
