import { normaliseWatchPath } from '../../../features/project-source/contract/project-watch';

const QUIET_MS = 350;
/** The longest delay of a notification, for files that are written without a pause. */
const LONGEST_WAIT_MS = 1000;

export interface ChangeNews {
  paths: string[];
  /** Whether more than these files may have changed, such as git's own files. */
  isMore: boolean;
}

/** Combines changes in quick succession into one notification. */
export function gatherChangeNews(onChanges: (news: ChangeNews) => void) {
  const paths = new Set<string>();
  let isMore = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let waitingSince: number | undefined;
  let isStopped = false;

  function send(): void {
    const news = { paths: [...paths], isMore };
    paths.clear();
    isMore = false;
    waitingSince = undefined;
    onChanges(news);
  }

  return {
    add(path: string | null): void {
      if (isStopped) return;
      const name = normaliseWatchPath(path ?? '');
      if (!name || name.startsWith('.git/')) isMore = true;
      else paths.add(name);
      waitingSince ??= Date.now();
      clearTimeout(timer);
      const left = waitingSince + LONGEST_WAIT_MS - Date.now();
      timer = setTimeout(send, Math.max(0, Math.min(QUIET_MS, left)));
    },
    stop(): void {
      isStopped = true;
      clearTimeout(timer);
    },
    isStopped: () => isStopped,
  };
}
