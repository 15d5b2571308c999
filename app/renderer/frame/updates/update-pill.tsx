/*
 * Draws the update button from the description that `describeUpdatePill` derives from each
 * snapshot of the store. A click runs the matching store action, whose published state then
 * redraws the button. It keeps no state of its own.
 */
import { ArrowDown, ArrowUp, RefreshCw, TriangleAlert } from 'lucide-react';
import { useSyncExternalStore } from 'react';
import { BusyRing } from '../../identity/busy-ring';
import { Icon, type IconGlyph, ShortcutTooltip } from '../../kit';
import { describeUpdatePill, type UpdatePillContent } from './describe-update-pill';
import type { UpdateStatusStore } from './update-status';
import './update-pill.css';

/**
 * Excludes 'ring', which is drawn by `BusyRing`. Any other glyph added to the type must get an
 * icon here, or the record no longer compiles.
 */
const GLYPHS: Record<Exclude<UpdatePillContent['glyph'], 'ring'>, IconGlyph> = {
  retry: RefreshCw,
  download: ArrowDown,
  install: ArrowUp,
  warning: TriangleAlert,
};

/** A button that shows the state of an application update, and starts the next step. */
export function UpdatePill({ updates }: { updates: UpdateStatusStore }) {
  const pill = describeUpdatePill(useSyncExternalStore(updates.subscribe, updates.getSnapshot));
  if (!pill) return null;
  const { look, glyph, label, tooltip, action } = pill;
  // The methods are passed without their object, which works because they are closures that don't
  // use `this`.
  const actions = {
    check: updates.checkForUpdates,
    download: updates.downloadUpdate,
    restart: updates.restartToUpdate,
  };
  return (
    <ShortcutTooltip label={tooltip}>
      <button
        type="button"
        className={`update-pill update-pill--${look}`}
        aria-label={tooltip}
        aria-busy={glyph === 'ring'}
        aria-disabled={action === null}
        onClick={() => {
          // Ignores errors, because the button shows them itself.
          if (action) actions[action]().catch(() => {});
        }}
      >
        {glyph === 'ring' ? <BusyRing size={12} /> : <Icon icon={GLYPHS[glyph]} size={12} />}
        {label && <span>{label}</span>}
      </button>
    </ShortcutTooltip>
  );
}
