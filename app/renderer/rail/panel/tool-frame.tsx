import { type ReactNode, Suspense, useState } from 'react';
import { keepToastsAbove, PanelSkeleton } from '../../kit';
import type { RightRailBodyProps } from '../../screen-interfaces';
import type { RightRailTabDefinition } from '../right-rail-tabs';

export type ToolInputs = Omit<RightRailBodyProps, 'onHeaderActionsChange'>;

/** Shows a tool of the panel. If the tool has buttons for the panel's header, these buttons appear above the tool. */
export function RightRailTabContent({
  tool: { label, Body },
  inputs,
}: {
  tool: RightRailTabDefinition;
  inputs: ToolInputs;
}) {
  const [actions, setActions] = useState<ReactNode>(null);
  return (
    <>
      {actions && (
        <div ref={keepToastsAbove} className="right-rail-panel__content-header">
          {actions}
        </div>
      )}
      <Suspense fallback={<PanelSkeleton label={`Loading ${label}`} />}>
        <Body {...inputs} onHeaderActionsChange={setActions} />
      </Suspense>
    </>
  );
}
