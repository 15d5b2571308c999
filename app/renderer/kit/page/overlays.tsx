/*
 * Shows modal windows, questions and dialogs, including the cases where one opens from another: a
 * dialog from a menu inside a modal, a question inside a dialog, a question from a row's menu.
 * Each small component holds the state that opens its overlay, and confirming or cancelling comes
 * down to resetting that state. Only ChatRows changes data as a result of an answer, and that data
 * lives in its own state. Question is the reusable piece, a button together with its
 * ConfirmDialog.
 */
import { Ellipsis } from 'lucide-react';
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
  Icon,
  Input,
  ShortcutTooltip,
} from '..';
import { ComponentSample, State } from './specimen';

/**
 * The modal and the folder dialog have separate flags and are rendered as siblings. Choosing a
 * folder therefore leaves the modal open beneath, and closing the dialog returns to it.
 */
function RenameModal() {
  const [open, setOpen] = useState(false);
  const [choosing, setChoosing] = useState(false);
  // Gives the heading an id that is unique on the page, which the modal needs in order to take its
  // accessible name from the heading.
  const headingId = useId();
  // Shared by Cancel, submitting and the modal's own onClose. The typed name is not read on any of
  // these ways out.
  const close = () => setOpen(false);

  return (
    <>
      <Button variant="outline" onClick={() => setOpen(true)}>
        Rename project…
      </Button>
      <AppModal open={open} onClose={close} closeOnOverlayClick labelledBy={headingId}>
        <form
          className="modal-form"
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load the page anew, losing
            // all state on it.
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
                <DropdownMenuItem onSelect={() => setChoosing(true)}>
                  Choose a folder…
                </DropdownMenuItem>
              </DropdownMenuContent>
            </DropdownMenu>
            <Button variant="outline" onClick={close}>
              Cancel
            </Button>
            <Button type="submit">Rename</Button>
          </div>
        </form>
      </AppModal>
      <Dialog open={choosing} onOpenChange={setChoosing}>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Folder of this project</DialogTitle>
          <Input aria-label="Folder" defaultValue="~/projects/checkout" />
        </DialogContent>
      </Dialog>
    </>
  );
}

/**
 * Takes the props of ConfirmDialog straight from its signature, so new options of the dialog can
 * be used here without a change. The three props that Question controls are omitted from the type;
 * this matters because the rest props are spread last and would otherwise override them. `label`
 * is split off first, as it belongs to the button.
 */
function Question({
  label,
  ...question
}: { label: string } & Omit<
  Parameters<typeof ConfirmDialog>[0],
  'open' | 'onCancel' | 'onConfirm'
>) {
  const [open, setOpen] = useState(false);
  // Both answers end here, so confirming has no effect beyond closing the question.
  const close = () => setOpen(false);
  return (
    <>
      <Button variant="outline" onClick={() => setOpen(true)}>
        {label}
      </Button>
      <ConfirmDialog open={open} onCancel={close} onConfirm={close} {...question} />
    </>
  );
}

/**
 * Opens a dialog that contains a Question. Each of the two has its own state, so answering the
 * question closes just that and leaves the provider dialog open. The explicit undefined for
 * aria-describedby goes with the lack of a DialogDescription in this dialog.
 */
function ProviderSettings() {
  const [open, setOpen] = useState(false);
  return (
    <>
      <ShortcutTooltip label="Model providers">
        <Button variant="outline" onClick={() => setOpen(true)}>
          Providers…
        </Button>
      </ShortcutTooltip>
      <Dialog open={open} onOpenChange={setOpen}>
        <DialogContent aria-describedby={undefined}>
          <DialogHeader>
            <DialogTitle>Model providers</DialogTitle>
          </DialogHeader>
          <Question
            label="Remove key…"
            title="Remove this key?"
            description="Agents can't use its models until you add another."
            confirmLabel="Remove"
          />
        </DialogContent>
      </Dialog>
    </>
  );
}

/**
 * Texts serve as row keys and are compared on removal, so they must differ: two equal ones would
 * be removed together.
 */
const chats = ['Faster full-text search', 'Import folders of Markdown', 'Sort attachments by size'];

/** A list in which each row has a menu. Its “remove” item asks for confirmation. */
function ChatRows() {
  // Starts from the module's list and never changes it, so mounting the component again brings
  // removed rows back.
  const [rows, setRows] = useState(chats);
  // Holds the target and the open state in one value: null means closed, a name means that the
  // question is about that chat. One ConfirmDialog serves all rows. It is rendered outside the
  // rows and their menus, so it doesn't depend on either staying mounted.
  const [chatToRemove, setChatToRemove] = useState<string | null>(null);
  return (
    <ul className="chat-rows" aria-label="Chats">
      {rows.map((chat) => (
        <li key={chat}>
          {chat}
          <DropdownMenu>
            <ShortcutTooltip label="More" side="right">
              <DropdownMenuTrigger asChild>
                <Button variant="ghost" size="icon-sm" aria-label={`Actions of ${chat}`}>
                  <Icon icon={Ellipsis} />
                </Button>
              </DropdownMenuTrigger>
            </ShortcutTooltip>
            <DropdownMenuContent align="end">
              <DropdownMenuItem>Rename</DropdownMenuItem>
              <DropdownMenuItem variant="destructive" onSelect={() => setChatToRemove(chat)}>
                Remove…
              </DropdownMenuItem>
            </DropdownMenuContent>
          </DropdownMenu>
        </li>
      ))}
      <ConfirmDialog
        open={chatToRemove !== null}
        title="Remove chat?"
        confirmLabel="Remove"
        onCancel={() => setChatToRemove(null)}
        onConfirm={() => {
          // Builds a new array, which React needs to notice the change. Confirming for 'Import
          // folders of Markdown' keeps the first and third chat in their order.
          setRows(rows.filter((chat) => chat !== chatToRemove));
          // Closes the question. The filter above still sees the old name, because setting state
          // doesn't alter the variable of the current render.
          setChatToRemove(null);
        }}
      />
    </ul>
  );
}

/**
 * The first question passes neither an intent nor a confirmLabel and so shows the defaults of
 * ConfirmDialog; its title holds a line break between the question and the explanation. The API
 * key dialog has no state here: its trigger opens it, and both footer buttons are wrapped in
 * DialogClose, so 'Add key' closes it just as 'Cancel' does and the typed key is not read.
 */
export function OverlaySamples() {
  return (
    <>
      <ComponentSample name="AppModal">
        <State label="with a form">
          <RenameModal />
        </State>
      </ComponentSample>
      <ComponentSample name="ConfirmDialog">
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
      </ComponentSample>
      <ComponentSample name="Dialog">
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
        <State label="with a question above it">
          <ProviderSettings />
        </State>
      </ComponentSample>
      <ComponentSample
        name="A menu that asks"
        note="The focus ends on what takes the removed row's place."
      >
        <ChatRows />
      </ComponentSample>
    </>
  );
}
