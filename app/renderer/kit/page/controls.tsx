/*
 * Renders samples of buttons, change counts, a scroll area and separators, grouped by component
 * and labeled by state. The constants feed the markup: two lists are mapped to labeled button
 * states, one sentence serves as the reason on several buttons, and a generated log fills the
 * scroll area. The component has no props, state or click handlers, so what it passes to the
 * controls depends only on these constants and the literals in the markup.
 */
import { GitBranch, Pencil, Plus, RefreshCw, Settings, Trash2 } from 'lucide-react';
import {
  Button,
  DiffStat,
  Icon,
  IconButton,
  ScrollArea,
  ScrollAreaCorner,
  ScrollAreaScrollbar,
  ScrollAreaViewport,
  Separator,
} from '..';
import { ComponentSample, State } from './specimen';

/**
 * `as const` keeps the literal types, so that `variant` isn't widened to `string` when it is
 * passed to the button. An entry added here also gets its own state, with an enabled and a
 * disabled button.
 */
const variants = ['default', 'secondary', 'outline', 'ghost', 'link', 'danger'] as const;
/**
 * "default" is in both lists, which is fine for the React keys: they only have to be unique within
 * one mapped array.
 */
const sizes = ['xs', 'sm', 'default', 'lg'] as const;
const reason = 'Commit or discard your changes first.';

/**
 * The index starts at 0, so 1 is added: the lines run from 1 to 24. They are joined by line
 * breaks, which the `pre` element preserves.
 */
const buildLog = Array.from(
  { length: 24 },
  (_, line) => `${line + 1}  app/checkout/module-${line + 1}.ts compiled without a warning`,
).join('\n');

export function ControlSamples() {
  // The stretched pair differs only in `disabled`: both buttons get a reason, so their layout can
  // be compared. The rows of `DiffStat` mix text and numbers, so TypeScript infers `string |
  // number` for each entry, and `Number()` narrows the counts without changing them. The
  // viewport's `tabIndex` lets the keyboard reach the log.
  return (
    <>
      <ComponentSample
        name="Button"
        note="One strong button for each place; the others stay quiet."
      >
        {variants.map((variant) => (
          <State key={variant} label={variant}>
            <Button variant={variant}>Save changes</Button>
            <Button variant={variant} disabled>
              Save changes
            </Button>
          </State>
        ))}
        {sizes.map((size) => (
          <State key={size} label={size}>
            <Button size={size} variant="outline">
              <Icon icon={Plus} size={14} />
              New project
            </Button>
          </State>
        ))}
        <State label="with a reason">
          <Button disabled disabledReason={reason}>
            Switch branch
          </Button>
        </State>
        <State label="stretched, with and without a reason">
          <div className="stretched">
            <Button variant="outline" disabledReason={reason}>
              Publish
            </Button>
            <Button variant="outline" disabled disabledReason={reason}>
              Publish
            </Button>
          </div>
        </State>
        <State label="as a link">
          <Button asChild variant="outline">
            <a href="#controls">Open the guide</a>
          </Button>
        </State>
      </ComponentSample>
      <ComponentSample name="IconButton">
        <State label="normal">
          <IconButton icon={Settings} title="Settings" />
          <IconButton icon={RefreshCw} title="Refresh" size={16} />
        </State>
        <State label="disabled">
          <IconButton icon={Pencil} title="Rename" disabled />
        </State>
        <State label="with a reason">
          <IconButton icon={Trash2} title="Delete branch" disabled disabledReason={reason} />
        </State>
      </ComponentSample>
      <ComponentSample name="DiffStat" note="Columns line up, also where a count is missing.">
        <div className="diff-list">
          {[
            ['app/checkout/cart.ts', 128, 12],
            ['app/checkout/old-totals.ts', 0, 340],
            ['app/checkout/totals.test.ts', 64, 0],
          ].map(([file, additions, deletions]) => (
            <div key={file} className="diff-list__row">
              <Icon icon={GitBranch} size={14} color="var(--muted-foreground)" />
              <span>{file}</span>
              <DiffStat additions={Number(additions)} deletions={Number(deletions)} />
            </div>
          ))}
        </div>
      </ComponentSample>
      <ComponentSample
        name="ScrollArea"
        note="Its bars lie over the content, and show under the pointer."
      >
        <ScrollArea className="log">
          <ScrollAreaViewport tabIndex={0} role="region" aria-label="Build log">
            <pre>{buildLog}</pre>
          </ScrollAreaViewport>
          <ScrollAreaScrollbar orientation="vertical" />
          <ScrollAreaScrollbar orientation="horizontal" />
          <ScrollAreaCorner />
        </ScrollArea>
      </ComponentSample>
      <ComponentSample name="Separator" stacked>
        <Separator />
        <div className="separator-row">
          Branch
          <Separator orientation="vertical" />
          Commit
          <Separator orientation="vertical" />
          Push
        </div>
      </ComponentSample>
    </>
  );
}
