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

export const KEPT = 'The app is offline and stays so: its next publish takes what you save here.';

/** What both dialogs get from the list of variables. */
export interface EnvironmentDialogState {
  /** Else saving publishes nothing. */
  isOnline: boolean;
  open: boolean;
  busy: boolean;
  /** What a publish would leave behind. */
  loss: string;
  /** Why the last save failed. */
  error: string | null;
  onOpenChange(isOpen: boolean): void;
}

/** Takes new values for a published app. What its form has been given goes when it closes. */
export const EnvironmentDialog = ({
  open,
  onOpenChange,
  children,
}: Pick<EnvironmentDialogState, 'open' | 'onOpenChange'> & { children: ReactNode }) => (
  <Dialog open={open} onOpenChange={onOpenChange}>
    <DialogContent className="environment-dialog">{children}</DialogContent>
  </Dialog>
);

interface EnvironmentFormProps extends EnvironmentDialogState {
  title: string;
  description: string;
  note: string;
  submitLabel: string;
  canSubmit: boolean;
  onSubmit(): void;
  /** The fields. */
  children: ReactNode;
}

export function EnvironmentForm(props: EnvironmentFormProps) {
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
