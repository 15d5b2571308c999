import { ArrowRight } from 'lucide-react';
import { useState } from 'react';
import type { NextAction } from '../../conversation/rows/transcript-row';
import { Button, Icon, ShortcutTooltip } from '../../kit';
import './next-action-pills.css';

interface NextActionPillsProps {
  actions: readonly NextAction[];
  /** Sends the suggested prompt. The other suggestions are disabled until the returned promise settles. */
  onSelect(action: NextAction): Promise<unknown>;
  disabled?: boolean;
  disabledReason?: string;
  open?: boolean;
}

const NOT_CONNECTED = 'Sending is unavailable until the chat connection is ready.';

/** The next steps that the agent suggested in its last answer. */
export function NextActionPills({
  actions,
  onSelect,
  disabled = false,
  disabledReason = NOT_CONNECTED,
  open = true,
}: NextActionPillsProps) {
  const [pendingId, setPendingId] = useState<string | null>(null);
  const [shown, setShown] = useState(actions);
  // Keeps the last suggestions visible while their section closes.
  if (actions.length > 0 && actions !== shown) setShown(actions);
  if (shown.length === 0) return null;

  const isOpen = open && actions.length > 0;
  const select = async (action: NextAction) => {
    setPendingId(action.id);
    // Ignores the error, because the page has already shown it.
    await onSelect(action).catch(() => {});
    setPendingId(null);
  };
  return (
    <section
      className="next-actions"
      aria-label="Suggested Next Steps"
      data-open={isOpen}
      inert={!isOpen}
    >
      <div className="next-actions__content">
        <h2>Suggested Next Steps</h2>
        <div className="next-actions__pills">
          {shown.map((action) => (
            <ShortcutTooltip key={action.id} label={action.prompt} side="top">
              <Button
                variant="outline"
                size="sm"
                disabled={disabled || pendingId !== null}
                disabledReason={pendingId === null ? disabledReason : 'Sending this follow-up.'}
                aria-busy={pendingId === action.id}
                onClick={() => void select(action)}
              >
                {action.label}
                <Icon icon={ArrowRight} size={14} />
              </Button>
            </ShortcutTooltip>
          ))}
        </div>
      </div>
    </section>
  );
}
