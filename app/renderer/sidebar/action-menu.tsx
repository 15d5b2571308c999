/*
 * Renders a list of action descriptions as a popup menu for one subject. The optional functions of
 * an action are called with that subject on each render and decide whether its entry is offered,
 * busy or disabled. The caller owns the open state: it passes a subject to open the menu and must
 * clear it in `onClose`.
 */
import { LoaderCircle } from 'lucide-react';
import { Icon, PickerItem, PickerPanel } from '../kit';
import { useLastNonNullValue } from '../kit/use-last-value';
import type { SidebarAction } from './sidebar-action';

function ActionItem<Subject>({
  action,
  subject,
  onClose,
}: {
  action: SidebarAction<Subject>;
  subject: Subject;
  onClose(): void;
}) {
  const { label, icon, isBusy, isDisabled, disabledReason, aside, isDangerous, run } = action;
  const busy = isBusy?.(subject) ?? false;
  // Null becomes undefined, because any other value disables the entry, even if `isDisabled` says
  // nothing.
  const reason = disabledReason?.(subject) ?? undefined;
  return (
    <PickerItem
      icon={<Icon icon={busy ? LoaderCircle : icon} className={busy ? 'is-spinning' : undefined} />}
      danger={isDangerous}
      disabled={reason !== undefined || (isDisabled?.(subject) ?? false)}
      disabledReason={reason}
      trailingContent={aside?.(subject)}
      onClick={() => {
        // The menu closes before the action starts. The action's promise isn't awaited, so actions
        // must handle their own errors.
        onClose();
        void run(subject);
      }}
    >
      {typeof label === 'string' ? label : label(subject)}
    </PickerItem>
  );
}

/** A menu with the actions for a chat or project. It is closed while `subject` is null. */
export function ActionMenu<Subject>({
  subject,
  anchor,
  actions,
  placement,
  label,
  onClose,
}: {
  subject: Subject | null;
  anchor: HTMLElement | null;
  actions: readonly SidebarAction<Subject>[];
  placement: string;
  label: string;
  onClose(): void;
}) {
  // The menu keeps its content and position while it fades out.
  const lastSubject = useLastNonNullValue(subject);
  const lastAnchor = useLastNonNullValue(anchor);
  // Nothing is rendered until the menu has been opened for the first time.
  if (!lastSubject) return null;
  return (
    <PickerPanel
      open={subject !== null}
      onClose={onClose}
      referenceElement={lastAnchor}
      placement={placement}
      ariaLabel={label}
    >
      {actions
        .filter(({ isOffered }) => isOffered?.(lastSubject) ?? true)
        .map((action) => (
          <ActionItem key={action.id} action={action} subject={lastSubject} onClose={onClose} />
        ))}
    </PickerPanel>
  );
}
