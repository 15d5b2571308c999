import { type ReactNode, Suspense, useState } from 'react';
import { DiffStat, PanelSkeleton } from '../../kit';
import type { RightRailBodyProps, RightRailHeaderMeta } from '../../regions';
import type { RightRailTabDefinition } from '../right-rail-tabs';

export type ToolInputs = Omit<RightRailBodyProps, 'onHeaderMetaChange' | 'onHeaderActionsChange'>;

const isWorthShowing = (meta: RightRailHeaderMeta | null): meta is RightRailHeaderMeta =>
  meta !== null && meta.additions + meta.deletions > 0;

/** One tool of the panel, under what it says and offers in its header. */
export function ToolFrame({
  tool: { label, Body },
  inputs,
}: {
  tool: RightRailTabDefinition;
  inputs: ToolInputs;
}) {
  const [meta, setMeta] = useState<RightRailHeaderMeta | null>(null);
  const [actions, setActions] = useState<ReactNode>(null);
  return (
    <>
      {(isWorthShowing(meta) || actions) && (
        <div className="right-rail-panel__content-header">
          {isWorthShowing(meta) && (
            <DiffStat additions={meta.additions} deletions={meta.deletions} />
          )}
          {actions}
        </div>
      )}
      <Suspense fallback={<PanelSkeleton label={`Loading ${label}`} />}>
        <Body {...inputs} onHeaderMetaChange={setMeta} onHeaderActionsChange={setActions} />
      </Suspense>
    </>
  );
}
