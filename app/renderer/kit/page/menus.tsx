/*
 * Shows the kit's menus, pickers, popovers and tooltips, and with them two ways of owning the open
 * state. The PickerPanel samples keep it themselves: a button stores its own element as anchor and
 * toggles `open`, and the panel asks to be closed through onClose. DropdownMenu, Popover and
 * Tooltip are composed from a trigger and a content part and get no open state from here.
 * MenuSamples puts them all on the page.
 */
import { Archive, Check, Copy, Folder, GitBranch, Pencil, Pin, Share, Trash2 } from 'lucide-react';
import { useState } from 'react';
import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  GlideMenu,
  Icon,
  IconButton,
  OverflowTooltip,
  PickerItem,
  PickerPanel,
  PickerSearchField,
  Popover,
  PopoverArrow,
  PopoverClose,
  PopoverContent,
  PopoverTrigger,
  ShortcutTooltip,
  Slider,
  Textarea,
  Tooltip,
  TooltipContent,
  TooltipProvider,
  TooltipTrigger,
} from '..';
import { ComponentSample, State } from './specimen';

/**
 * Names double as React keys and as the identity of the chosen project, so they must be unique.
 */
const projects = ['Checkout', 'Design system', 'Marketing site', 'Telemetry pipeline'];

/**
 * Lets the user search a list and pick one entry. The panel is a dialog because it holds a text
 * field beside the choices, and its items take the role of buttons to match. Choosing an item
 * closes the panel; typing in the search field only narrows the list.
 */
function ProjectPicker() {
  // The element is kept in state and not in a ref object: setAnchor runs as a callback ref when
  // the button mounts, and the state change renders again with the real element for PickerPanel.
  // During the first render it is still null.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const [open, setOpen] = useState(false);
  // Lives outside the panel and is not reset on closing, so the next opening starts with the last
  // search text.
  const [search, setSearch] = useState('');
  const [project, setProject] = useState('Checkout');
  // Matches a part of the name anywhere, without regard to case. Searching for 'TE' leaves 'Design
  // system', 'Marketing site' and 'Telemetry pipeline'. An empty search is contained in each name
  // and so keeps the full list, while spaces count as typed. Without a match the panel holds the
  // search field alone.
  const found = projects.filter((name) => name.toLowerCase().includes(search.toLowerCase()));
  return (
    <>
      <Button
        ref={setAnchor}
        variant="outline"
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        <Icon icon={Folder} size={14} />
        {project}
      </Button>
      <PickerPanel
        open={open}
        onClose={() => setOpen(false)}
        referenceElement={anchor}
        minWidth={260}
        role="dialog"
        ariaLabel="Projects"
        autoFocusOnOpen
      >
        <PickerSearchField
          aria-label="Search projects"
          placeholder="Search projects"
          value={search}
          onChange={(event) => setSearch(event.target.value)}
        />
        {found.map((name) => (
          <PickerItem
            key={name}
            role="button"
            icon={<Icon icon={name === project ? Check : Folder} />}
            selected={name === project}
            trailingContent={<IconButton icon={Pin} title={`Pin ${name}`} />}
            onClick={() => {
              // Both updates belong to one click, and React renders them together: the button
              // shows the new name in the same pass that closes the panel.
              setProject(name);
              setOpen(false);
            }}
          >
            {name}
          </PickerItem>
        ))}
      </PickerPanel>
    </>
  );
}

/**
 * Shows the same menu at different placements. Without a `placement` the button reads
 * 'bottom-start', but that text is only a label: the panel receives undefined and applies its own
 * default. If that default changes, the label has to be changed by hand.
 */
function ChatMenu({ placement }: { placement?: string }) {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const [open, setOpen] = useState(false);
  // Serves as the panel's onClose and as the action of Rename, Archive and Delete, which do
  // nothing else. The disabled Share item gets a reason and no click handler.
  const close = () => setOpen(false);
  return (
    <>
      <Button
        ref={setAnchor}
        variant="outline"
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        {placement ?? 'bottom-start'}
      </Button>
      <PickerPanel
        open={open}
        onClose={close}
        referenceElement={anchor}
        placement={placement}
        ariaLabel="Chat actions"
      >
        <PickerItem icon={<Icon icon={Pencil} />} onClick={close}>
          Rename
        </PickerItem>
        <PickerItem
          icon={<Icon icon={Share} />}
          disabled
          disabledReason="Only the host can share this chat."
        >
          Share
        </PickerItem>
        <PickerItem icon={<Icon icon={Archive} />} onClick={close}>
          Archive
        </PickerItem>
        <PickerItem danger icon={<Icon icon={Trash2} />} onClick={close}>
          Delete
        </PickerItem>
      </PickerPanel>
    </>
  );
}

/**
 * Puts form controls into a panel, again with the dialog role and buttons as items. The slider
 * writes to `effort` with each change, so its value is already in place before the item at the
 * bottom is pressed; that item merely closes the panel. The notes are uncontrolled, and their text
 * is not read here.
 */
function EffortPicker() {
  // Held outside the panel, so the position outlasts closing and reopening. The slider's upper end
  // is 4, which makes 3 one step below the top.
  const [effort, setEffort] = useState(3);
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const [open, setOpen] = useState(false);
  return (
    <>
      <Button
        ref={setAnchor}
        variant="outline"
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        Effort
      </Button>
      <PickerPanel
        open={open}
        onClose={() => setOpen(false)}
        referenceElement={anchor}
        role="dialog"
        ariaLabel="Effort"
        autoFocusOnOpen
      >
        <div className="effort-form">
          <Slider aria-label="Effort" max={4} value={effort} onValueChange={setEffort} />
          <Textarea aria-label="Notes" defaultValue={'Be brief.\nAsk first.'} />
        </div>
        <PickerItem role="button" onClick={() => setOpen(false)}>
          Use for every chat
        </PickerItem>
      </PickerPanel>
    </>
  );
}

/**
 * The two popovers differ by their label alone: any label other than 'plain' gets an arrow, so
 * renaming that string would give both of them one. The popover's button sits in PopoverClose and
 * has no handler of its own, so pressing it closes the popover and removes nothing. In GlideMenu
 * the rowSelector 'button' matches the disabled choice as well as the enabled ones.
 */
export function MenuSamples() {
  // Among the shortcut tooltips, the one at the top leaves out the shortcut to show the label
  // alone. The captions of the overflow samples come from the length of the path and not from a
  // measurement: 'cart.ts' has 7 characters and reads 'fits', while the long path has more than 10
  // and reads 'cut off'. Whether the text is really cut depends on the width given by the styles,
  // so a change there can make a caption untrue.
  return (
    <>
      <ComponentSample
        name="PickerPanel"
        note="The caller names the anchor and keeps the open state."
      >
        <State label="with a search field">
          <ProjectPicker />
        </State>
        <State label="with a form">
          <EffortPicker />
        </State>
        <State label="menu">
          <ChatMenu />
        </State>
        <State label="above, end">
          <ChatMenu placement="top-end" />
        </State>
      </ComponentSample>
      <ComponentSample name="DropdownMenu" note="The menu keeps its own state.">
        <State label="with a disabled item">
          <DropdownMenu>
            <DropdownMenuTrigger asChild>
              <Button variant="outline">Branch actions</Button>
            </DropdownMenuTrigger>
            <DropdownMenuContent align="start">
              <DropdownMenuItem>
                <Icon icon={Copy} />
                Copy name
              </DropdownMenuItem>
              <DropdownMenuItem disabled disabledReason="This branch is already checked out.">
                <Icon icon={GitBranch} />
                Check out
              </DropdownMenuItem>
              <DropdownMenuItem inset>Compare with main</DropdownMenuItem>
              <DropdownMenuSeparator />
              <DropdownMenuItem variant="destructive">
                <Icon icon={Trash2} />
                Delete
              </DropdownMenuItem>
            </DropdownMenuContent>
          </DropdownMenu>
        </State>
      </ComponentSample>
      <ComponentSample
        name="GlideMenu"
        note="One highlight glides to the row under pointer or focus."
      >
        <GlideMenu rowSelector="button" className="permission-choices">
          <button type="button">Allow once</button>
          <button type="button">Allow in this chat</button>
          <button type="button" disabled>
            Allow in this project
          </button>
          <button type="button">Don't allow</button>
        </GlideMenu>
      </ComponentSample>
      <ComponentSample name="Popover" note="For content other than menus and selections.">
        {['plain', 'with an arrow'].map((label) => (
          <State key={label} label={label}>
            <Popover>
              <PopoverTrigger asChild>
                <Button variant="outline">Annotation, {label}</Button>
              </PopoverTrigger>
              <PopoverContent side="top" className="note" aria-label="Annotation">
                {label !== 'plain' && <PopoverArrow />}
                <p>Keep the total in view while the list scrolls.</p>
                <PopoverClose asChild>
                  <Button variant="outline" size="sm">
                    Remove annotation
                  </Button>
                </PopoverClose>
              </PopoverContent>
            </Popover>
          </State>
        ))}
      </ComponentSample>
      <ComponentSample name="ShortcutTooltip">
        {(['top', 'bottom', 'left', 'right'] as const).map((side) => (
          <State key={side} label={side}>
            <ShortcutTooltip
              label="New chat"
              shortcut={side === 'top' ? undefined : '⌘N'}
              side={side}
            >
              <Button variant="outline">New chat</Button>
            </ShortcutTooltip>
          </State>
        ))}
      </ComponentSample>
      <ComponentSample name="OverflowTooltip" note="Only a label that is cut off has one.">
        {['cart.ts', 'app/checkout/legacy/discount-code-validation.test.ts'].map((path) => (
          <State key={path} label={path.length > 10 ? 'cut off' : 'fits'}>
            <OverflowTooltip label={path} className="path">
              {path}
            </OverflowTooltip>
          </State>
        ))}
      </ComponentSample>
      <ComponentSample
        name="Tooltip"
        note="For what a label can't say; it has an arrow and may be long."
      >
        <State label="composed">
          <TooltipProvider>
            <Tooltip>
              <TooltipTrigger asChild>
                <Button variant="ghost">Context: 64 %</Button>
              </TooltipTrigger>
              <TooltipContent sideOffset={4}>
                Older messages are summed up once the context is full. What the agents need stays.
              </TooltipContent>
            </Tooltip>
          </TooltipProvider>
        </State>
      </ComponentSample>
    </>
  );
}
