import type { FormEvent, ReactNode } from 'react';
import { BusyRing } from '../../../identity/busy-ring';
import {
  Button,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  ErrorBanner,
} from '../../../kit';

export const OFFLINE_NOTE =
  'The app is offline. Your changes take effect the next time you publish it.';

/** The state shared by the dialogs for adding and replacing environment variables. */
export interface EnvironmentDialogState {
  /** Whether the app is currently published. If so, saving values publishes it again. */
  isOnline: boolean;
  open: boolean;
  busy: boolean;
  /** A warning about files that the app has saved and that the next version won't contain. Empty if there are none. */
  loss: string;
  /** Why the last save failed. */
  error: string | null;
  onOpenChange(isOpen: boolean): void;
}

/** A dialog for environment values of a published app. When it closes, the entered values are discarded. */
export const EnvironmentDialog = ({
  open,
  onOpenChange,
  children,
}: Pick<EnvironmentDialogState, 'open' | 'onOpenChange'> & { children: ReactNode }) => (
  <Dialog open={open} onOpenChange={onOpenChange}>
    <DialogContent className="environment-dialog">{children}</DialogContent>
  </Dialog>
);

interface EnvironmentVariablesFormProps extends EnvironmentDialogState {
  title: string;
  description: string;
  note: string;
  submitLabel: string;
  canSubmit: boolean;
  onSubmit(): void;
  /** The fields. */
  children: ReactNode;
}

/** The form that the dialogs for adding and replacing environment values have in common. */
export function EnvironmentVariablesForm(props: EnvironmentVariablesFormProps) {
  const { busy, error, canSubmit, onSubmit, onOpenChange } = props;
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (canSubmit && !busy) onSubmit();
  };
  return (
    <form onSubmit={submit}>
      <DialogHeader>
        <DialogTitle>{props.title}</DialogTitle>
        <DialogDescription>{props.description}</DialogDescription>
      </DialogHeader>
      <div className="environment-dialog__fields">{props.children}</div>
      <p className="environment-dialog__note">{[props.note, props.loss].join(' ')}</p>
      {error && <ErrorBanner title={error} />}
      <DialogFooter>
        <Button variant="outline" disabled={busy} onClick={() => onOpenChange(false)}>
          Cancel
        </Button>
        <Button type="submit" disabled={busy || !canSubmit}>
          {busy && <BusyRing />}
          {props.submitLabel}
        </Button>
      </DialogFooter>
    </form>
  );
}
