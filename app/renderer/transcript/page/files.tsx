/*
 * Provides sample diffs and a component that shows them beside two file cards. The first card
 * opens a panel with a whole file below, through the `isOpen` state; the second one fails when it
 * is opened.
 */
import { useState } from 'react';
import { CodeFilePanel } from '../files/code-file-panel';
import { DiffViewer } from '../files/diff-viewer';
import { InlineFileCard } from '../files/inline-file-card';

/**
 * The second hunk changes a line within a block comment, whose colour depends on the line before
 * it.
 */
const patch = `@@ -31,4 +31,5 @@ export class DraftQueue {
   enqueue(draft: Draft) {
-    this.waiting.push(draft);
+    this.waiting.set(draft.id, draft); // one of each
+    this.store.save([...this.waiting.values()]);
   }
@@ -88,3 +89,3 @@
   /* What an earlier run
-   * left behind comes first.
+   * could not send comes first.
    */`;

/**
 * The 900 stands in the hunk header, in the array's length and in `additions` below, and has to
 * agree.
 */
const longPatch = `@@ -1,0 +1,900 @@\n${Array.from({ length: 900 }, (_, line) => `+const line${line} = ${line};`).join('\n')}`;

/**
 * The last entry has no patch, just its counts and `patch_omitted`. Its path is repeated in
 * `undoManifest`.
 */
export const fileDiffs = [
  { path: 'src/sync/draft-queue.ts', additions: 3, deletions: 2, patch },
  { path: 'src/sync/generated/all-of-them.ts', additions: 900, deletions: 0, patch: longPatch },
  { path: 'data/big.sql', additions: 90_000, deletions: 4, patch_omitted: true },
];

/** Shows a diff, file cards and a whole file. */
export function DiffAndFileSamples() {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <DiffViewer
        fileDiffs={fileDiffs}
        undoManifest={[{ path: 'data/big.sql', baseline: 'unknown' }]}
        selectionBlockIdPrefix="sample"
      />
      <InlineFileCard
        artifactType="doc"
        path="src/long.ts"
        size={1_400_000}
        onOpen={() => setIsOpen(true)}
      />
      <InlineFileCard
        artifactType="doc"
        path="samples/notebook.zip"
        size={1536}
        onOpenWith={async () => {
          // The rejection shows how the card deals with a failed opening.
          throw new Error('No application for it.');
        }}
      />
      {isOpen && (
        <div style={{ height: 400 }}>
          <CodeFilePanel path="src/long.ts" projectPath="/home/me/notes" />
        </div>
      )}
    </>
  );
}
