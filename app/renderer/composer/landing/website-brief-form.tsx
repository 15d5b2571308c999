import { type FormEvent, useState } from 'react';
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
    // Else it would be read as part of the last point.
    '',
    'Treat these answers as requirements. If one critical implementation detail is still missing, ask one focused follow-up question before coding; otherwise start building.',
  ].join('\n');

interface WebsiteBriefFormProps {
  disabled: boolean;
  onCancel(): void;
  onComplete(prompt: string): void;
}

/** Asks what a website is for, one question after the other, and makes a prompt of the answers. */
export function WebsiteBriefForm({ disabled, onCancel, onComplete }: WebsiteBriefFormProps) {
  const [brief, setBrief] = useState<WebsiteBrief>({ audience: '', goal: '', content: '' });
  const [step, setStep] = useState(0);
  const [answer, setAnswer] = useState('');
  const question = questions[step] ?? questions[0];
  const isLast = step === questions.length - 1;

  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (disabled || !answer.trim()) return;
    const answered = { ...brief, [question.key]: answer.trim() };
    if (isLast) return onComplete(websiteBriefPrompt(answered));
    setBrief(answered);
    setAnswer('');
    setStep(step + 1);
  };

  return (
    <form className="website-brief" aria-label="Website brief" onSubmit={submit}>
      <Field label={question.label} hint={`${step + 1} of ${questions.length}`}>
        <Input
          // Each question begins with the cursor in its field.
          key={question.key}
          autoFocus
          value={answer}
          placeholder={question.placeholder}
          disabled={disabled}
          onChange={(event) => setAnswer(event.target.value)}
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
