import { CleanUps } from '../../../../../../base/common/clean-ups';
import type { Unsubscribe } from '../../../../../shell';
import type { GitActionViewRequest } from '../../../contract/git-actions';
import { watchProject } from '../project-watch';
import { emptyView, gitActionViewEventKey } from './git-action-view';
import type { GitActionViewAndConversation } from './git-action-view-storage';
import { watchGitFiles } from './watch-targets';

const GIT_CONTEXT_VIEW_REFRESH_DEBOUNCE_MS = 350;
/** The longest delay of an update while files keep changing. Agents may write for minutes without a pause. */
const MAX_DELAY_MS = 2000;

export interface BuildOptions {
  forceRefresh?: boolean;
  /** Whether only files have changed, so that the branch and its commits needn't be read again. */
  filesOnly?: boolean;
  onProgress?: (built: GitActionViewAndConversation) => void;
}

export interface ViewSource {
  build: (options: BuildOptions) => Promise<GitActionViewAndConversation>;
  send: (built: GitActionViewAndConversation) => void;
  /** Calls the listener whenever the user returns to the window. */
  onFocus: (listener: () => void) => Unsubscribe;
}

/** Keeps the view of one panel up to date. If something changes during a read, another read follows. */
export class ViewSubscription {
  private readonly cleanUps = new CleanUps();
  private isClosed = false;
  private isBuilding = false;
  private timer: NodeJS.Timeout | undefined;
  private due: { filesOnly: boolean; since: number } | null = null;
  private lastSentKey = '';

  constructor(
    readonly request: GitActionViewRequest,
    private readonly source: ViewSource,
  ) {
    if (request.projectPath) this.attachTriggers(request.projectPath);
    void this.build({});
  }

  close = (): void => {
    this.isClosed = true;
    clearTimeout(this.timer);
    this.cleanUps.run();
  };

  show(built: GitActionViewAndConversation): void {
    this.send(built);
    if (this.isBuilding) this.schedule(false);
  }

  private attachTriggers(projectPath: string): void {
    this.addWhenReady(watchGitFiles(projectPath, () => this.schedule(false)));
    const watching = watchProject(projectPath, (path) => {
      // `watchGitFiles` reports the changes in the git folder, so they are ignored here.
      if (!path?.startsWith('.git/')) this.schedule(true);
    });
    this.addWhenReady(
      watching.then((stop) => {
        // Reads the checkout once, in case something changed before the watch started.
        this.schedule(true);
        return stop;
      }),
    );
    this.cleanUps.add(this.source.onFocus(() => this.schedule(false)));
  }

  private addWhenReady(watching: Promise<Unsubscribe>): void {
    watching.then(
      (stop) => (this.isClosed ? stop() : this.cleanUps.add(stop)),
      () => {},
    );
  }

  private schedule(filesOnly: boolean): void {
    if (this.isClosed) return;
    const since = this.due?.since ?? Date.now();
    this.due = { since, filesOnly: filesOnly && (this.due?.filesOnly ?? true) };
    if (this.isBuilding) return;
    const remainingMs = since + MAX_DELAY_MS - Date.now();
    clearTimeout(this.timer);
    this.timer = setTimeout(
      () => void this.build(this.takeDue()),
      Math.min(GIT_CONTEXT_VIEW_REFRESH_DEBOUNCE_MS, remainingMs),
    );
  }

  private takeDue(): BuildOptions {
    const filesOnly = this.due?.filesOnly;
    this.due = null;
    return { forceRefresh: true, filesOnly };
  }

  private async build(first: BuildOptions): Promise<void> {
    this.isBuilding = true;
    let options = first;
    for (;;) {
      const built = await this.source
        .build({ ...options, onProgress: this.send })
        .catch((error) => ({
          view: emptyView({ errorCode: (error as Error).message }),
          conversation: null,
        }));
      this.send(built);
      if (!this.due || this.isClosed) break;
      options = this.takeDue();
    }
    this.isBuilding = false;
  }

  private send = (built: GitActionViewAndConversation): void => {
    const key = gitActionViewEventKey(built.view);
    if (this.isClosed || key === this.lastSentKey) return;
    this.lastSentKey = key;
    this.source.send(built);
  };
}
