interface ChoiceRowProps<Value extends string> {
  label: string;
  options: readonly { value: Value; label: string }[];
  value: Value;
  onChange(value: Value): void;
  className?: string;
}

/** A few values side by side, of which one holds. */
export const ChoiceRow = <Value extends string>({ label, options, value, ...props }: ChoiceRowProps<Value>) => (
  // biome-ignore lint/a11y/useSemanticElements: a fieldset would draw its own frame.
  <div className={`segmented ${props.className ?? ''}`} role="group" aria-label={label}>
    {options.map((option) => (
      <button
        key={option.value}
        type="button"
        className="segment"
        aria-pressed={option.value === value}
        onClick={() => props.onChange(option.value)}
      >
        {option.label}
      </button>
    ))}
  </div>
);
