/**
 * Each wish of the main process, such as to bring a chat's browser to the front, is carried out once,
 * however often its state is told.
 */
export class PreviewRevisionClaims {
  private readonly revisions = new Map<string, number>();
  private readonly previousRevisions = new Map<string, number>();

  /** True for a revision that is newer than all before it. */
  claim(key: string, kind: 'browser', revision: number | undefined): boolean {
    const name = `${kind}:${key}`;
    const held = this.revisions.get(name) ?? 0;
    if (!revision || revision <= held) return false;
    this.previousRevisions.set(name, held);
    this.revisions.set(name, revision);
    return true;
  }

  /** It could not be carried out: whoever hears of it next may try again. */
  release(key: string, kind: 'browser', revision: number): void {
    const name = `${kind}:${key}`;
    if (this.revisions.get(name) !== revision) return;
    this.revisions.set(name, this.previousRevisions.get(name) ?? 0);
    this.previousRevisions.delete(name);
  }
}
