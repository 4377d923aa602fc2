import { useState } from 'react';

const MAX_TAGS = 12;

/** Splits the text of the tags field at blanks and commas. Repeated tags are dropped. */
export const parseTagsInput = (text: string): string[] =>
  [...new Set(text.split(/[,，\s]+/).filter(Boolean))].slice(0, MAX_TAGS);

interface TagsFieldProps {
  tags: string[];
  disabled: boolean;
  onChange: (tags: string[]) => void;
}

export function TagsField({ tags, disabled, onChange }: TagsFieldProps) {
  const [typed, setTyped] = useState('');
  // What separates the tags stays as it was typed, as long as they are these.
  const isTyped = String(parseTagsInput(typed)) === String(tags);
  return (
    <input
      value={isTyped ? typed : tags.join(' ')}
      placeholder="标签（空格或逗号分隔，可选）"
      aria-label="卡片标签"
      disabled={disabled}
      onChange={({ target }) => {
        setTyped(target.value);
        onChange(parseTagsInput(target.value));
      }}
    />
  );
}
