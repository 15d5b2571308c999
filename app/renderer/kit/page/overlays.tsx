import { useId, useState } from 'react';
import {
  AppModal,
  Button,
  ConfirmDialog,
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  Input,
  useModalFocus,
} from '..';
import { Specimen, State } from './specimen';

/** `AppModal` leaves the focus alone: who opens one uses `useModalFocus`. */
function RenameModal() {
  const [open, setOpen] = useState(false);
  const headingId = useId();
  const close = () => setOpen(false);
  useModalFocus(open);

  return (
    <>
      <Button variant="outline" onClick={() => setOpen(true)}>
        Rename project…
      </Button>
      <AppModal open={open} onClose={close} closeOnOverlayClick labelledBy={headingId}>
        <form
          className="modal-form"
          onSubmit={(event) => {
            event.preventDefault();
            close();
          }}
        >
          <h2 id={headingId} className="modal-form__heading">
            Rename project
          </h2>
          <Input aria-label="Project name" defaultValue="Checkout" />
          <div className="modal-form__footer">
            <DropdownMenu>
              <DropdownMenuTrigger asChild>
                <Button variant="ghost">Options</Button>
              </DropdownMenuTrigger>
              <DropdownMenuContent align="start">
                <DropdownMenuItem>Also rename the folder</DropdownMenuItem>
                <DropdownMenuItem>Keep the old name as an alias</DropdownMenuItem>
              </DropdownMenuContent>
            </DropdownMenu>
            <Button variant="outline" onClick={close}>
              Cancel
            </Button>
            <Button type="submit">Rename</Button>
          </div>
        </form>
      </AppModal>
    </>
  );
}

function Question({
  label,
  ...question
}: { label: string } & Omit<
  Parameters<typeof ConfirmDialog>[0],
  'open' | 'onCancel' | 'onConfirm'
>) {
  const [open, setOpen] = useState(false);
  const close = () => setOpen(false);
  useModalFocus(open);
  return (
    <>
      <Button variant="outline" onClick={() => setOpen(true)}>
        {label}
      </Button>
      <ConfirmDialog open={open} onCancel={close} onConfirm={close} {...question} />
    </>
  );
}

export function Overlays() {
  return (
    <>
      <Specimen name="AppModal">
        <State label="with a form">
          <RenameModal />
        </State>
      </Specimen>
      <Specimen name="ConfirmDialog">
        <State label="danger">
          <Question
            label="Delete chat…"
            title={
              'Remove chat?\nThis will permanently remove this chat. This action cannot be undone.'
            }
          />
        </State>
        <State label="primary, with a third way">
          <Question
            label="Merge…"
            intent="primary"
            title="Merge into main?"
            description="Three commits from feature/checkout-flow will be merged."
            confirmLabel="Merge"
            secondaryActionLabel="Review changes"
          />
        </State>
      </Specimen>
      <Specimen name="Dialog" note="Moves the focus in and gives it back by itself.">
        <State label="with header and footer">
          <Dialog>
            <DialogTrigger asChild>
              <Button variant="outline">Add API key…</Button>
            </DialogTrigger>
            <DialogContent>
              <DialogHeader>
                <DialogTitle>Add an API key</DialogTitle>
                <DialogDescription>
                  The key stays on this computer and is sent to its provider alone.
                </DialogDescription>
              </DialogHeader>
              <Input aria-label="API key" type="password" placeholder="API key" />
              <DialogFooter>
                <DialogClose asChild>
                  <Button variant="outline">Cancel</Button>
                </DialogClose>
                <DialogClose asChild>
                  <Button>Add key</Button>
                </DialogClose>
              </DialogFooter>
            </DialogContent>
          </Dialog>
        </State>
      </Specimen>
    </>
  );
}
