/*
 * Renders the form for a new or existing persona, together with a reusable field for lists of
 * tags. The form's values belong to the parent: each input reports only the property that changed
 * and shows the new value once the parent passes it back. The one piece of local state is the tag
 * text that hasn't been added yet, so saving doesn't include it.
 */
import { X } from 'lucide-react';
import { useState } from 'react';
import { Button, Field, Icon, Input, Textarea } from '../kit';
import type { PersonaForm } from './personas-client';

interface PersonaTagListFieldProps {
  label: string;
  items: readonly string[];
  onChange(items: string[]): void;
}

/**
 * Adds and removes tags by passing a complete new array to onChange; the given array is never
 * changed. Removal filters by value, which takes out exactly one tag as long as the items are
 * distinct.
 */
export function PersonaTagListField({ label, items, onChange }: PersonaTagListFieldProps) {
  const [typed, setTyped] = useState('');
  const add = () => {
    const item = typed.trim();
    // Keeps the items distinct, as the React keys and the removal need. With ['security'], typing
    // ' security ' is trimmed to a duplicate and ignored, and the text stays in the input. The
    // comparison is case-sensitive, so 'Security' would be added.
    if (!item || items.includes(item)) return;
    onChange([...items, item]);
    setTyped('');
  };
  return (
    <Field label={label}>
      <fieldset className="agents-page__tag-field">
        {items.length > 0 && (
          <ul className="agents-page__tags">
            {items.map((item) => (
              <li key={item} className="agents-page__tag">
                {item}
                <button
                  type="button"
                  aria-label={`Remove ${item}`}
                  onClick={() => onChange(items.filter((other) => other !== item))}
                >
                  <Icon icon={X} size={12} />
                </button>
              </li>
            ))}
          </ul>
        )}
        <div className="agents-page__adding">
          <Input
            value={typed}
            aria-label={`Add ${label.toLowerCase()}`}
            placeholder={`Add ${label.toLowerCase()}...`}
            onChange={(event) => setTyped(event.target.value)}
            onKeyDown={(event) => {
              if (event.key !== 'Enter') return;
              // Without this, Enter would submit the surrounding persona form instead of just
              // adding the tag.
              event.preventDefault();
              add();
            }}
          />
          <Button variant="outline" onClick={add}>
            Add
          </Button>
        </div>
      </fieldset>
    </Field>
  );
}

interface PersonaEditorProps {
  title: string;
  form: PersonaForm;
  /**
   * Receives only the changed properties, which the parent has to merge into the form.
   */
  onChange(changes: Partial<PersonaForm>): void;
  onSave(): void;
  onCancel(): void;
  saving: boolean;
}

/**
 * The properties owns, does_not_own and example_feedback have no input here. They stay in the form
 * object as they were and are saved along with the rest.
 */
export function PersonaEditor({
  title,
  form,
  onChange,
  onSave,
  onCancel,
  saving,
}: PersonaEditorProps) {
  return (
    <form
      className="agents-page__editor"
      aria-label={title}
      onSubmit={(event) => {
        // Stops the browser from submitting the form itself, which would reload the page.
        event.preventDefault();
        onSave();
      }}
    >
      <header className="agents-page__heading">
        <h2>{title}</h2>
        <span className="agents-page__actions">
          <Button variant="outline" size="sm" onClick={onCancel}>
            Cancel
          </Button>
          <Button type="submit" size="sm" disabled={saving}>
            {saving ? 'Saving...' : 'Save'}
          </Button>
        </span>
      </header>
      <Field label="Name *">
        <Input value={form.name} onChange={(event) => onChange({ name: event.target.value })} />
      </Field>
      <Field label="Perspective *">
        <Input
          value={form.perspective}
          onChange={(event) => onChange({ perspective: event.target.value })}
        />
      </Field>
      <PersonaTagListField
        label="Focus Areas"
        items={form.focus_areas}
        onChange={(focus_areas) => onChange({ focus_areas })}
      />
      <PersonaTagListField
        label="Signal Keywords"
        items={form.signal_keywords}
        onChange={(signal_keywords) => onChange({ signal_keywords })}
      />
      <PersonaTagListField
        label="Review Criteria"
        items={form.review_criteria}
        onChange={(review_criteria) => onChange({ review_criteria })}
      />
      <Field label="Expertise Description">
        <Textarea
          rows={4}
          value={form.expertise_description}
          onChange={(event) => onChange({ expertise_description: event.target.value })}
        />
      </Field>
      <Field label="Review Methodology">
        <Textarea
          rows={4}
          value={form.review_methodology}
          onChange={(event) => onChange({ review_methodology: event.target.value })}
        />
      </Field>
    </form>
  );
}
