import { useState } from 'react';
import { Palette } from '#icon/Palette';
import { IconButton } from '../../controls/icon-button';
import { beside } from '../../controls/menus/places';
import { PopupMenu } from '../../controls/menus/popup-menu';
import { useSettingsStore } from '../../state/settings-store';
import { getThemeCardSpec, THEME_CATALOG } from '../../state/themes';

/** The button of the header that changes the theme of all windows. */
export function ThemeMenu() {
  const theme = useSettingsStore((state) => state.theme);
  const { setTheme } = useSettingsStore.getState();
  const [opener, setOpener] = useState<HTMLElement | null>(null);
  const { label } = getThemeCardSpec(theme);
  return (
    <>
      <IconButton
        icon={Palette}
        title={`主题：${label}（点击切换）`}
        aria-label={`切换主题（当前：${label}）`}
        aria-haspopup="menu"
        aria-expanded={opener !== null}
        onClick={(event) => setOpener(opener ? null : event.currentTarget)}
      />
      {opener && (
        <PopupMenu
          label="选择界面主题"
          opener={opener}
          place={belowOpener}
          width={184}
          entries={THEME_CATALOG.map((card) => ({
            label: card.label,
            icon: <i className="swatch" data-theme-preview={card.id} />,
            checked: card.id === theme,
            run: () => setTheme(card.id),
          }))}
          onClose={() => setOpener(null)}
        />
      )}
    </>
  );
}

const belowOpener = beside({ gap: 6, isRight: true });
