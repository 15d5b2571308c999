/** An agent asks something where one doesn't look. */
export const QuestionMark = ({ label }: { label: string }) => (
  <span
    role="img"
    aria-label={label}
    title={label}
    className="attention-dot attention-dot--yellow"
  />
);
