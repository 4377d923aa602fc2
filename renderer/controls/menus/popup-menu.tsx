import { flushSync } from 'react-dom';
import type { FloatingProps } from './floating';
import { Menu, MenuItem, type MenuItemProps } from './menu';
import { beside } from './places';

export interface MenuEntry extends Pick<MenuItemProps, 'label' | 'icon' | 'title' | 'danger' | 'checked'> {
  run: () => unknown;
}

interface PopupMenuProps extends Pick<FloatingProps, 'opener' | 'near' | 'back' | 'place' | 'onClose'> {
  label: string;
  width?: number;
  entries: readonly (MenuEntry | 'line')[];
}

const belowButton = beside({ isRight: true });

/** The menu of a button. It closes before the chosen entry acts. */
export const PopupMenu = ({ label, width, entries, place = belowButton, ...props }: PopupMenuProps) => (
  <Menu aria-label={label} style={{ width }} place={place} {...props}>
    {entries.map((entry, index) => {
      // biome-ignore lint/suspicious/noArrayIndexKey: a line has nothing else of its own.
      if (entry === 'line') return <div key={index} className="menu-line" />;
      const { run, ...item } = entry;
      const choose = () => {
        // The focus returns first, because a dialog that the entry opens gives the focus back to where it was.
        flushSync(props.onClose);
        run();
      };
      return <MenuItem key={item.label} {...item} onClick={choose} />;
    })}
  </Menu>
);
