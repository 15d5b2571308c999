import type { FormEvent } from 'react';
import { Button, Field, Input } from '../../kit';

const questions = [
  {
    key: 'audience',
    label: 'Who is the website for?',
    placeholder: 'For example: independent fitness coaches',
  },
  {
    key: 'goal',
    label: 'What should visitors do or understand?',
    placeholder: 'For example: book a free consultation',
  },
  {
    key: 'content',
    label: 'What content must the first version include?',
    placeholder: 'For example: services, testimonials, and a contact form',
  },
] as const;

type WebsiteBrief = Record<(typeof questions)[number]['key'], string>;

const websiteBriefPrompt = ({ audience, goal, content }: WebsiteBrief) =>
  [
    'Build a working first version of this website using the following brief:',
    `- Audience: ${audience}`,
    `- Primary goal: ${goal}`,
    `- Required content: ${content}`,
    // Adds an empty line after the list, so that the next line doesn't become part of its last item.
    '',
    'Treat these answers as requirements. If one critical implementation detail is still missing, ask one focused follow-up question before coding; otherwise start building.',
  ].join('\n');

/** Parses the stored answers to the form's questions. The last answer may still be incomplete. */
export const parseAnswers = (storedAnswers: string): string[] =>
  storedAnswers ? JSON.parse(storedAnswers) : [''];

interface WebsiteBriefFormProps {
  answers: readonly string[];
  onChange(answers: string[]): void;
  disabled: boolean;
  onCancel(): void;
  onComplete(prompt: string): void;
}

/** A form that asks what a website is for, one question at a time, and creates a prompt from the answers. */
export function WebsiteBriefForm(props: WebsiteBriefFormProps) {
  const { answers, onChange, disabled, onCancel, onComplete } = props;
  const step = answers.length - 1;
  const answer = answers[step] ?? '';
  const question = questions[step] ?? questions[0];
  const isLast = step === questions.length - 1;

  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (disabled || !answer.trim()) return;
    if (!isLast) return onChange([...answers, '']);
    const [audience = '', goal = '', content = ''] = answers.map((text) => text.trim());
    onComplete(websiteBriefPrompt({ audience, goal, content }));
  };

  return (
    <form className="website-brief" aria-label="Website brief" onSubmit={submit}>
      <Field label={question.label} hint={`${step + 1} of ${questions.length}`}>
        <Input
          // Uses a new key for each question, so that React creates a new field, which then takes the focus.
          key={question.key}
          autoFocus
          value={answer}
          placeholder={question.placeholder}
          disabled={disabled}
          onChange={(event) => onChange([...answers.slice(0, step), event.target.value])}
        />
      </Field>
      <div className="website-brief__actions">
        <Button variant="ghost" size="sm" onClick={onCancel}>
          Cancel
        </Button>
        <Button type="submit" size="sm" disabled={disabled || !answer.trim()}>
          {isLast ? 'Start building' : 'Continue'}
        </Button>
      </div>
    </form>
  );
}
