/*
 * Shows providers in one column and the models of the active provider in a panel beside it.
 * Pointing at a provider or focusing it makes it active; its row element is kept in state, because
 * the panel is positioned against it. The left and right arrow keys move the focus between the two
 * columns, while the shared menu helpers handle other keys among the providers.
 */
import { ChevronRight } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { Icon, PickerItem, ProviderLogo } from '../../kit';
import { handleMenuNavigation, handleMenuTyping } from '../../kit/menu-focus';
import { modelProviderOf } from '../../services/cloud/credentials/model-selection';
import type { ModelGroup } from './model-groups';
import { createModelRows, type ModelChoice } from './model-rows';
import { calculateModelsPanelPosition } from './models-panel-position';
import { getRowsHeight, type PickerRow, WindowedRows } from './windowed-rows';

const PANEL_FRAME = 10;
/**
 * Matches enabled buttons and elements that are explicitly in the tab order, so disabled buttons
 * without a tabindex are skipped.
 */
const focusable = ':is(button:enabled, [tabindex="0"])';

/** Lists a provider's models in a panel next to the provider's row. */
function ModelsPanel({ row, label, rows }: { row: HTMLElement; label: string; rows: PickerRow[] }) {
  const panel = useRef<HTMLElement>(null);
  // Calculated from the rows instead of measured, because a long list is only partly rendered.
  const contentHeight = getRowsHeight(rows) + PANEL_FRAME;
  // A layout effect runs before the browser paints, so the panel isn't first visible in the wrong
  // place.
  useLayoutEffect(() => {
    const updatePosition = () => {
      const element = panel.current;
      const list = element?.offsetParent;
      // There is no offset parent while the panel isn't displayed. The position is then left as it
      // is until the next update.
      if (!element || !list) return;
      const sides = row.getBoundingClientRect();
      const frame = list.getBoundingClientRect();
      // Works with viewport coordinates, whereas the styles below are relative to the offset
      // parent. A row at 300 in a list that starts at 120 thus gets a top of 180px.
      const { direction, isLeft, height } = calculateModelsPanelPosition(sides, contentHeight, {
        width: innerWidth,
        height: innerHeight,
      });
      element.dataset.direction = direction;
      element.classList.toggle('is-left', isLeft);
      // The unused side is set to an empty string to remove its earlier value. Otherwise top and
      // bottom would both apply after the direction changes.
      Object.assign(element.style, {
        maxHeight: `${height}px`,
        top: direction === 'down' ? `${sides.top - frame.top}px` : '',
        bottom: direction === 'up' ? `${frame.bottom - sides.bottom}px` : '',
      });
    };
    updatePosition();
    // Updates the position again in the next frame, because a list that has just opened is still being positioned.
    const frame = requestAnimationFrame(updatePosition);
    window.addEventListener('resize', updatePosition);
    // Also runs when the row or the height changes, so no listener keeps positioning the panel
    // against an earlier row.
    return () => {
      cancelAnimationFrame(frame);
      window.removeEventListener('resize', updatePosition);
    };
  }, [row, contentHeight]);
  return (
    <section ref={panel} className="u-picker-panel u-model-picker__models">
      <WindowedRows rows={rows} label={`${label} models`} />
    </section>
  );
}

interface ModelListProps {
  groups: readonly ModelGroup[];
  choice: ModelChoice;
  /** Rows that are shown above the providers. */
  additionalRows?: ReactNode;
}

/** Shows a list of AI providers and, next to it, the models of the active provider. */
export function ModelList({ groups, choice, additionalRows }: ModelListProps) {
  const { value, availableProviders, selectionActive } = choice;
  // Evaluated only on mount, so a later change of the value doesn't move the active provider.
  // Without an active selection, no panel is open at first.
  const [activeProvider, setActiveProvider] = useState(() =>
    selectionActive ? modelProviderOf(value, availableProviders) : null,
  );
  // State rather than a ref, because the panel can only be rendered once the row exists, and
  // setting the state triggers that render.
  const [activeRow, setActiveRow] = useState<HTMLElement | null>(null);
  const view = useRef<HTMLElement>(null);
  // If the selected model's provider isn't listed, the first group is opened instead. With no
  // groups at all this is undefined, and no panel appears.
  const active = activeProvider
    ? (groups.find(({ provider }) => provider === activeProvider) ?? groups[0])
    : undefined;

  // Does nothing if no panel is open.
  const focusModels = () =>
    view.current
      ?.querySelector<HTMLElement>(`.u-model-picker__models [data-start] ${focusable}`)
      ?.focus();
  // Either arrow works in both directions, because the panel can be on the left or the right of
  // the list.
  const isSideways = ({ key }: KeyboardEvent) => key === 'ArrowLeft' || key === 'ArrowRight';

  return (
    <section ref={view} className="u-model-picker__list" aria-label="Model providers">
      <p className="u-picker-panel__heading" aria-hidden="true">
        SELECT MODEL
      </p>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: only moves the focus between the buttons inside */}
      <div
        onKeyDown={(event) => {
          // The models panel is outside this element, so its key events don't arrive here. It has
          // a handler of its own, which moves the focus back.
          if (isSideways(event)) focusModels();
          handleMenuNavigation(event.currentTarget, event.nativeEvent);
          handleMenuTyping(event.currentTarget, event.nativeEvent);
        }}
      >
        {additionalRows && (
          // biome-ignore lint/a11y/noStaticElementInteractions: only closes the list of models next to this one
          <div
            onPointerMove={() => setActiveProvider(null)}
            onFocus={() => setActiveProvider(null)}
          >
            {additionalRows}
          </div>
        )}
        {groups.map(({ provider, label }) => {
          // Setting the provider that is already active changes nothing, so frequent pointer
          // events are harmless.
          const activate = () => setActiveProvider(provider);
          // Compares with the resolved group, so the first provider is also marked when it is only
          // the fallback.
          const isActive = provider === active?.provider;
          return (
            // biome-ignore lint/a11y/noStaticElementInteractions: the button inside does the same
            <div
              key={provider}
              ref={isActive ? setActiveRow : undefined}
              onPointerMove={activate}
              onFocus={activate}
            >
              <PickerItem
                role="button"
                icon={<ProviderLogo provider={provider} size={16} />}
                aria-expanded={isActive}
                selected={isActive}
                onClick={(event) => {
                  activate();
                  // A click made with Enter or Space has a detail of 0, a mouse click at least 1.
                  // Only keyboard users have the focus moved into the panel.
                  const isByKeyboard = event.detail === 0;
                  if (isByKeyboard) focusModels();
                }}
              >
                <span className="u-picker-item__text">{label}</span>
                <Icon icon={ChevronRight} size={14} />
              </PickerItem>
            </div>
          );
        })}
      </div>
      {active && activeRow && (
        // biome-ignore lint/a11y/noStaticElementInteractions: only moves the focus back to the provider
        <div
          onKeyDown={(event) => {
            // Focusing the button activates the same provider again, so the panel stays open.
            if (isSideways(event)) activeRow.querySelector('button')?.focus();
          }}
        >
          <ModelsPanel
            key={active.provider}
            row={activeRow}
            label={active.label}
            rows={createModelRows(active, choice)}
          />
        </div>
      )}
    </section>
  );
}
