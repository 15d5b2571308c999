type Kind = 'browser' | 'preview';

interface PreviewAttempt {
  revision: number;
  runtimeUpdate: string;
  count: number;
}

const MAX_ATTEMPTS = 2;

/**
 * Makes sure that each request from the main process, such as to show a chat's browser, is carried out only once. This
 * is necessary because the main process repeats its last request whenever it sends a new state. A new request has a
 * higher revision.
 */
export class PreviewRevisionClaims {
  private readonly revisions = new Map<string, number>();
  private readonly previousRevisions = new Map<string, number>();
  private readonly previewAttempts = new Map<string, PreviewAttempt>();

  claim(key: string, kind: Kind, revision: number | undefined): boolean {
    const name = `${kind}:${key}`;
    const lastClaimed = this.revisions.get(name) ?? 0;
    if (!revision || revision <= lastClaimed) return false;
    this.previousRevisions.set(name, lastClaimed);
    this.revisions.set(name, revision);
    return true;
  }

  release(key: string, kind: Kind, revision: number): void {
    const name = `${kind}:${key}`;
    if (this.revisions.get(name) !== revision) return;
    this.revisions.set(name, this.previousRevisions.get(name) ?? 0);
    this.previousRevisions.delete(name);
  }

  claimPreview(key: string, revision: number, runtimeUpdate: string): boolean {
    const lastAttempt = this.previewAttempts.get(key);
    const earlier = lastAttempt?.revision === revision ? lastAttempt : null;
    const isTried = earlier?.runtimeUpdate === runtimeUpdate || earlier?.count === MAX_ATTEMPTS;
    if (isTried || !this.claim(key, 'preview', revision)) return false;
    const count = (earlier?.count ?? 0) + 1;
    this.previewAttempts.set(key, { revision, runtimeUpdate, count });
    return true;
  }
}
