/*
 * Shows the form controls in their typical conditions: empty, filled, invalid, disabled, on and
 * off. Most samples are uncontrolled, starting from defaultValue or defaultChecked and keeping
 * later edits to themselves. The slider for the level of detail is controlled instead, with its
 * position held in Detail. Nothing typed or chosen here is submitted or stored.
 */
import { useState } from 'react';
import {
  Field,
  Input,
  RadioGroup,
  RadioGroupItem,
  SearchInput,
  Slider,
  Switch,
  Textarea,
} from '..';
import { ComponentSample, State } from './specimen';

/**
 * A name's index is its slider position, so the order must run from the lowest level to the
 * highest.
 */
const levels = ['Low', 'Medium', 'High', 'Max'];

/**
 * Maps slider positions to names. With four names `max` is 3, so positions 0 to 3 each find an
 * entry in `levels`; a name added to the list extends the range by itself. The aria-valuetext lets
 * assistive technology announce 'High' where it would otherwise read a bare 2.
 */
function Detail() {
  // Position 2 is 'High', the third name. The initial value has to stay below levels.length, or
  // the lookup for aria-valuetext gives undefined.
  const [level, setLevel] = useState(2);
  return (
    <Slider
      aria-label="Level of detail"
      aria-valuetext={levels[level]}
      max={levels.length - 1}
      value={level}
      onValueChange={setLevel}
    />
  );
}

/**
 * Controls outside a Field carry their own aria-label, because the label of State describes a
 * condition and not the control. Inputs inside a Field have none and depend on the Field's label
 * for their name. The default of the RadioGroup has to equal the value of one of its items for a
 * choice to be marked at the start.
 */
export function FormSamples() {
  const [notify, setNotify] = useState(true);
  // The filled Textarea asks for one row but starts with three lines of text, which makes its
  // growth visible at once. The last Slider has both `max` and `value` at 0, the edge case of a
  // list with a single level: there is no higher position to move to, so its change handler can be
  // empty.
  return (
    <>
      <ComponentSample name="Input">
        <State label="empty">
          <Input aria-label="Project name" placeholder="Project name" />
        </State>
        <State label="filled">
          <Input aria-label="Branch" defaultValue="feature/checkout-flow" />
        </State>
        <State label="invalid">
          <Input aria-label="E-mail" aria-invalid defaultValue="ada@example" />
        </State>
        <State label="disabled">
          <Input aria-label="Workspace" disabled defaultValue="Personal" />
        </State>
      </ComponentSample>
      <ComponentSample name="Switch">
        <State label="on and off">
          <Switch aria-label="Notify me" checked={notify} onCheckedChange={setNotify} />
          <Switch aria-label="Do not notify me" checked={!notify} onCheckedChange={setNotify} />
        </State>
        <State label="small">
          <Switch aria-label="Small, on" size="sm" defaultChecked />
          <Switch aria-label="Small, off" size="sm" />
        </State>
        <State label="disabled">
          <Switch aria-label="Disabled, on" disabled defaultChecked />
          <Switch aria-label="Disabled, off" disabled />
        </State>
      </ComponentSample>
      <ComponentSample name="SearchInput">
        <State label="empty">
          <SearchInput aria-label="Search files" placeholder="Search files" />
        </State>
      </ComponentSample>
      <ComponentSample name="Textarea" note="Grows with its text.">
        <State label="empty">
          <div className="stretched">
            <Textarea aria-label="Comment" placeholder="Leave a comment" rows={2} />
          </div>
        </State>
        <State label="filled">
          <div className="stretched">
            <Textarea
              aria-label="Prompt"
              rows={1}
              defaultValue={'Keep the total\nin view while\nthe list scrolls.'}
            />
          </div>
        </State>
        <State label="disabled">
          <div className="stretched">
            <Textarea aria-label="Sent prompt" rows={2} disabled defaultValue="Being sent" />
          </div>
        </State>
      </ComponentSample>
      <ComponentSample name="Field">
        <div className="fields">
          <Field label="Project name">
            <Input defaultValue="Harbour Notes" />
          </Field>
          <Field label="Library or stack" hint="Based on your latest request.">
            <Input placeholder="For example, Vue" />
          </Field>
          <Field label="Project folder" error="A folder with this name is there already.">
            <Input defaultValue="harbour_notes" />
          </Field>
          <Field label="Code Backup">
            <RadioGroup defaultValue="vostrel">
              <RadioGroupItem value="vostrel">Vostrel Git</RadioGroupItem>
              <RadioGroupItem value="github">Your GitHub</RadioGroupItem>
              <RadioGroupItem value="none" disabled>
                None
              </RadioGroupItem>
            </RadioGroup>
          </Field>
        </div>
      </ComponentSample>
      <ComponentSample name="Slider">
        <State label="one of a few steps">
          <div className="stretched">
            <Detail />
          </div>
        </State>
        <State label="a single step">
          <div className="stretched">
            <Slider aria-label="The only level" max={0} value={0} onValueChange={() => {}} />
          </div>
        </State>
      </ComponentSample>
    </>
  );
}
