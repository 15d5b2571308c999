type Kind = 'browser' | 'preview';

interface PreviewAttempt {
  revision: number;
  runtimeUpdate: string;
  count: number;
}

const MOST_ATTEMPTS = 2;

/**
 * Each wish of the main process, such as to bring a chat's browser to the front, is carried out once,
 * however often its state is told.
 */
export class PreviewRevisionClaims {
  private readonly revisions = new Map<string, number>();
  private readonly previousRevisions = new Map<string, number>();
  private readonly previewAttempts = new Map<string, PreviewAttempt>();

  /** True for a revision that is newer than all before it. */
  claim(key: string, kind: Kind, revision: number | undefined): boolean {
    const name = `${kind}:${key}`;
    const held = this.revisions.get(name) ?? 0;
    if (!revision || revision <= held) return false;
    this.previousRevisions.set(name, held);
    this.revisions.set(name, revision);
    return true;
  }

  /** It could not be carried out: whoever hears of it next may try again. */
  release(key: string, kind: Kind, revision: number): void {
    const name = `${kind}:${key}`;
    if (this.revisions.get(name) !== revision) return;
    this.revisions.set(name, this.previousRevisions.get(name) ?? 0);
    this.previousRevisions.delete(name);
  }

  /** For a page that may still fail to open: it is tried again only when its server says something new. */
  claimPreview(key: string, revision: number, runtimeUpdate: string): boolean {
    const last = this.previewAttempts.get(key);
    const earlier = last?.revision === revision ? last : null;
    const isTried = earlier?.runtimeUpdate === runtimeUpdate || earlier?.count === MOST_ATTEMPTS;
    if (isTried || !this.claim(key, 'preview', revision)) return false;
    const count = (earlier?.count ?? 0) + 1;
    this.previewAttempts.set(key, { revision, runtimeUpdate, count });
    return true;
  }
}
