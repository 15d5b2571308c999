/*
 * Keeps the context items of each unsent prompt in memory for the interface and in the account's
 * stored texts for the next start. Changes to items go through `put`, which publishes a new
 * snapshot and then saves it. While a prompt is being sent, its items can be held with `reserve`,
 * and `settle` later drops them or gives them back. After `retire`, nothing is published by `put`
 * or written to storage any more.
 */
import { ChosenFiles } from '../attachments/chosen-files';
import {
  addAnnotation,
  type ComposerPills,
  changeAnnotationComment,
  NO_PILLS,
  removeMissingScreenshots,
} from '../conversation/pills/composer-pills';
import type { BrowserAnnotationPill, ContextPill } from '../conversation/pills/context-pill';
import type { PromptDrafts } from '../services/cloud/account-query-client';
import { getUnsentTexts } from '../services/kept-texts/texts-of-account';
import type { UnsentTexts } from '../services/kept-texts/unsent-texts';
import { createSnapshotStore, type SnapshotStore } from '../services/snapshot-store';

type Places = ReadonlyMap<string, ComposerPills>;

/** Stores the context items of an account's unsent prompts by chat. */
export class ContextPillDrafts implements PromptDrafts {
  private readonly places: SnapshotStore<Places>;
  private readonly kept: UnsentTexts;
  /**
   * Annotations whose comments the user is still writing. They are stored so that they survive a crash, but aren't
   * shown as items yet.
   */
  private readonly unfinished = new Map<string, BrowserAnnotationPill>();
  private isRetired = false;

  constructor(accountId: string | null) {
    this.kept = getUnsentTexts(accountId ?? '');
    const storedFiles = new Map(new ChosenFiles(accountId).list());
    const storedPills = this.kept
      .list('quotes')
      .map(([draftKey, text]): [string, ComposerPills] => {
        // An annotation can be matched by the local id or the server id of a file, so both are
        // collected.
        const fileIds = (storedFiles.get(draftKey) ?? []).flatMap(({ localId, stored }) => [
          localId,
          stored?.attachment.attachment_id,
        ]);
        const pills = removeMissingScreenshots(JSON.parse(text), fileIds);
        // Reserved groups aren't stored, so they start out empty.
        return [draftKey, { pills, reserved: [] }];
      });
    this.places = createSnapshotStore<Places>(new Map(storedPills));
  }

  subscribe = (listener: () => void) => this.places.subscribe(listener);

  /**
   * Returns the shared `NO_PILLS` object for a chat without items. `move` relies on that identity.
   */
  at = (draftKey: string): ComposerPills => this.places.getSnapshot().get(draftKey) ?? NO_PILLS;

  set(draftKey: string, pills: ContextPill[]): void {
    this.put(draftKey, { ...this.at(draftKey), pills });
  }

  /**
   * `settle` finds the group by reference, so the caller must keep this very array. The items in
   * `pills` aren't changed here.
   */
  reserve(draftKey: string, group: ContextPill[]): void {
    const current = this.at(draftKey);
    this.put(draftKey, { ...current, reserved: [...current.reserved, group] });
  }

  /**
   * Ends a reservation. With null the group is dropped, otherwise it goes in front of the items of
   * `restoreTo`, without those already there: group `[a, b]` and items `[b, c]` give `[a, b, c]`.
   */
  settle(group: ContextPill[], restoreTo: string | null): void {
    for (const [draftKey, current] of this.places.getSnapshot()) {
      if (!current.reserved.includes(group)) continue;
      this.put(draftKey, {
        ...current,
        reserved: current.reserved.filter((other) => other !== group),
      });
      if (restoreTo === null) return;
      // Read after the `put` above, because `restoreTo` may be the same chat.
      const { pills } = this.at(restoreTo);
      const isMissing = ({ id }: ContextPill) => !pills.some((pill) => pill.id === id);
      this.set(restoreTo, [...group.filter(isMissing), ...pills]);
      return;
    }
  }

  /**
   * Null discards the annotation. This writes to storage but doesn't notify subscribers.
   */
  keepUnfinished(draftKey: string, annotation: BrowserAnnotationPill | null): void {
    if (annotation) this.unfinished.set(draftKey, annotation);
    else if (!this.unfinished.delete(draftKey)) return;
    this.save(draftKey);
  }

  move = (from: string, to: string): void => {
    const annotation = this.unfinished.get(from);
    if (annotation) {
      // Saves under the new key before clearing the old one, so a crash in between doesn't lose
      // the annotation.
      this.keepUnfinished(to, annotation);
      this.keepUnfinished(from, null);
    }
    const movedPills = this.at(from);
    if (movedPills === NO_PILLS) return;
    const current = this.at(to);
    this.put(from, NO_PILLS);
    this.put(to, {
      pills: [...current.pills, ...movedPills.pills],
      reserved: [...current.reserved, ...movedPills.reserved],
    });
  };

  retire(): void {
    this.isRetired = true;
    // Bypasses `put`, so the interface is emptied while the stored texts stay for the next start.
    this.places.publish(new Map());
  }

  private put(draftKey: string, composerPills: ComposerPills): void {
    if (this.isRetired) return;
    const places = new Map(this.places.getSnapshot());
    // An entry with only reserved groups is kept, since `settle` must still find it.
    if (composerPills.pills.length + composerPills.reserved.length === 0) places.delete(draftKey);
    else places.set(draftKey, composerPills);
    this.places.publish(places);
    this.save(draftKey);
  }

  private save(draftKey: string): void {
    if (this.isRetired) return;
    const current = this.at(draftKey);
    const annotation = this.unfinished.get(draftKey);
    // Merges the unfinished annotation into what is stored, not into what is shown. If it can't be
    // added as a new item, its comment is changed in the existing one. If that gives nothing
    // either, the plain items are stored.
    const withMark =
      annotation &&
      (addAnnotation(current, annotation) ??
        changeAnnotationComment(current, annotation.annotationId, annotation.comment));
    const pills = withMark ?? current.pills;
    this.kept.write('quotes', draftKey, pills.length > 0 ? JSON.stringify(pills) : null);
  }
}
