/*
 * Renders one persona read-only, from its heading and action buttons down to its tag lists and
 * longer texts. It has no data access: the buttons call back to the parent, which decides what
 * editing, cloning and deleting mean. The focus areas, keywords and criteria keep their headings
 * even when empty, while the sections after them are left out if they have no content.
 */
import { Pencil, Trash2 } from 'lucide-react';
import type { ReactNode } from 'react';
import { Badge, Button, CopyIcon, Icon, useAnimatedIconHover } from '../kit';
import type { ReviewerPersona } from './personas-client';

function Part({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="agents-page__part">
      <h3>{title}</h3>
      {children}
    </section>
  );
}

/**
 * Each item also serves as its React key, so the items of one list must be distinct. An empty list
 * still renders the heading, which is why the caller checks the length where it wants no heading.
 */
export function PersonaTagSection({ title, items }: { title: string; items: readonly string[] }) {
  return (
    <Part title={title}>
      <ul className="agents-page__tags">
        {items.map((item) => (
          <li key={item}>
            <Badge variant="secondary">{item}</Badge>
          </li>
        ))}
      </ul>
    </Part>
  );
}

/**
 * The keys must cover each possible source, because the badge looks its label up here without a
 * fallback.
 */
const sourceLabels = { builtin: 'Built-in', custom: 'Custom', cloned: 'Cloned' };

export const PersonaSourceBadge = ({ source }: Pick<ReviewerPersona, 'source'>) => (
  <Badge variant="outline">{sourceLabels[source]}</Badge>
);

interface PersonaDetailProps {
  persona: ReviewerPersona;
  onEdit(): void;
  onClone(): void;
  onDelete(): void;
}

/**
 * Edit and Delete depend on different properties: Edit needs is_mutable, while Delete needs a
 * source other than 'builtin'. A custom persona with is_mutable false therefore offers Clone and
 * Delete but not Edit. Clone has no condition.
 */
export function PersonaDetail({ persona, onEdit, onClone, onDelete }: PersonaDetailProps) {
  // The hover handlers go on the whole Clone button and the ref goes to its icon, so pointing at
  // the label animates the icon too.
  const { ref, hoverProps } = useAnimatedIconHover();
  return (
    <article aria-label={persona.name}>
      <header className="agents-page__heading">
        <h2>{persona.name}</h2>
        <PersonaSourceBadge source={persona.source} />
        {persona.cloned_from && <small>from {persona.cloned_from}</small>}
        <span className="agents-page__actions">
          {persona.is_mutable && (
            <Button variant="outline" size="sm" onClick={onEdit}>
              <Icon icon={Pencil} size={14} />
              Edit
            </Button>
          )}
          <Button variant="outline" size="sm" onClick={onClone} {...hoverProps}>
            <CopyIcon ref={ref} size={14} />
            Clone
          </Button>
          {persona.source !== 'builtin' && (
            <Button
              variant="ghost"
              size="sm"
              className="agents-page__danger-button"
              onClick={onDelete}
            >
              <Icon icon={Trash2} size={14} />
              Delete
            </Button>
          )}
        </span>
      </header>
      <p className="agents-page__perspective">{persona.perspective}</p>
      <PersonaTagSection title="Focus Areas" items={persona.focus_areas} />
      <PersonaTagSection title="Signal Keywords" items={persona.signal_keywords} />
      <PersonaTagSection title="Review Criteria" items={persona.review_criteria} />
      {persona.owns.length > 0 && <PersonaTagSection title="Owns" items={persona.owns} />}
      {persona.does_not_own.length > 0 && (
        <PersonaTagSection title="Does Not Own" items={persona.does_not_own} />
      )}
      {persona.expertise_description && (
        <Part title="Expertise">
          <p className="agents-page__text">{persona.expertise_description}</p>
        </Part>
      )}
      {persona.review_methodology && (
        <Part title="Review Methodology">
          <p className="agents-page__text">{persona.review_methodology}</p>
        </Part>
      )}
      {persona.example_feedback.length > 0 && (
        <Part title="Example Feedback">
          {persona.example_feedback.map(({ issue, suggestion }) => (
            <p key={issue} className="agents-page__text">
              <b>Issue:</b> {issue}
              <br />
              <b>Suggestion:</b> {suggestion}
            </p>
          ))}
        </Part>
      )}
    </article>
  );
}
