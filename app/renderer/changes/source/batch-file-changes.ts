import { normaliseWatchPath } from '../../../features/project-source/contract/project-watch';

const QUIET_MS = 350;
/**
 * The longest delay of a notification. Without this limit, there would be no notification while files change
 * constantly.
 */
const LONGEST_WAIT_MS = 1000;

export interface FileChangeBatch {
  paths: string[];
  /** Whether unknown files, or files in the `.git` folder, may have changed as well. */
  includesUnknown: boolean;
}

/** Combines file changes in quick succession, and calls `onChanges` once for all of them. */
export function createFileChangeBatcher(onChanges: (batch: FileChangeBatch) => void) {
  const paths = new Set<string>();
  let includesUnknown = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let waitingSince: number | undefined;
  let isStopped = false;

  function send(): void {
    const batch = { paths: [...paths], includesUnknown };
    paths.clear();
    includesUnknown = false;
    waitingSince = undefined;
    onChanges(batch);
  }

  return {
    add(path: string | null): void {
      if (isStopped) return;
      const name = normaliseWatchPath(path ?? '');
      if (!name || name.startsWith('.git/')) includesUnknown = true;
      else paths.add(name);
      waitingSince ??= Date.now();
      clearTimeout(timer);
      const remainingMs = waitingSince + LONGEST_WAIT_MS - Date.now();
      timer = setTimeout(send, Math.max(0, Math.min(QUIET_MS, remainingMs)));
    },
    stop(): void {
      isStopped = true;
      clearTimeout(timer);
    },
    isStopped: () => isStopped,
  };
}
