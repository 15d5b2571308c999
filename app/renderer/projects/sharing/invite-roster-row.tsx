/*
 * Shows one person of the share roster with their status and, if the entry permits any action, a
 * menu. The row never runs `resend` or `remove` itself: it uses them to decide which items exist,
 * and hands the entry to the parent's callbacks. Its own state covers just the menu.
 */
import { Ellipsis, Mail, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { PersonAvatar } from '../../identity/person-avatar';
import { Button, classNames, Icon, PickerItem, PickerPanel } from '../../kit';
import type { InviteRosterEntry } from './share-target';

interface InviteRosterRowProps {
  entry: InviteRosterEntry;
  /**
   * Disables the resend item alone; removing stays possible.
   */
  isCoolingDown: boolean;
  /**
   * Disables the button that opens the menu.
   */
  isBusy: boolean;
  onResend(entry: InviteRosterEntry): void;
  onRemove(entry: InviteRosterEntry): void;
}

/** A person who has access, or has been invited. */
export function InviteRosterRow({
  entry,
  isCoolingDown,
  isBusy,
  onResend,
  onRemove,
}: InviteRosterRowProps) {
  // Kept in state instead of a ref, because the panel needs the element for its position: setting
  // it renders the row again, which a ref would not do.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const [isOpen, setIsOpen] = useState(false);
  const { email, isPending, status, isFailed, resend, remove } = entry;
  // Returns a click handler for the given callback. The menu closes first, so it doesn't stay open
  // while the action runs.
  const choose = (run: (entry: InviteRosterEntry) => void) => () => {
    setIsOpen(false);
    run(entry);
  };
  // The pending avatar gets a role and a label, since its look alone would tell a screen reader
  // nothing. The panel's `zIndex` is one above the modal's, or the menu would not be placed over
  // the dialog that contains the row.
  return (
    <li className="app-invite-modal__row">
      <span
        className={classNames('app-invite-modal__avatar', isPending && 'is-pending')}
        {...(isPending && { role: 'img', title: 'Access pending', 'aria-label': 'Access pending' })}
      >
        <PersonAvatar name={email} style={isPending ? { background: 'none' } : undefined} />
      </span>
      <span className="app-invite-modal__person">
        <span>{email}</span>
        <small className={classNames(isFailed && 'is-failed')}>{status}</small>
      </span>
      {(resend || remove) && (
        <>
          <Button
            ref={setAnchor}
            variant="ghost"
            size="icon-sm"
            className="icon-button"
            aria-label={`Actions for ${email}`}
            aria-haspopup="menu"
            aria-expanded={isOpen}
            disabled={isBusy}
            onClick={() => setIsOpen(!isOpen)}
          >
            <Icon icon={Ellipsis} />
          </Button>
          <PickerPanel
            open={isOpen}
            onClose={() => setIsOpen(false)}
            referenceElement={anchor}
            placement="bottom-end"
            minWidth={188}
            zIndex="calc(var(--z-modal) + 1)"
            ariaLabel={`Actions for ${email}`}
          >
            {resend && (
              <PickerItem
                icon={<Icon icon={Mail} />}
                disabled={isCoolingDown}
                onClick={choose(onResend)}
              >
                {isCoolingDown ? 'Resend (cooling down)' : 'Resend email'}
              </PickerItem>
            )}
            {remove && (
              <PickerItem icon={<Icon icon={Trash2} />} danger onClick={choose(onRemove)}>
                Remove
              </PickerItem>
            )}
          </PickerPanel>
        </>
      )}
    </li>
  );
}
