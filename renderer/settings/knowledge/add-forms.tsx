/*
 * Draws the two forms that add a knowledge source: one for local data, one for a search service.
 * Neither keeps what is typed. Each keystroke, choice or drop sends a whole new draft up through
 * onChange, and the caller must pass it back for the field to change. Both forms sit in the same
 * frame, which handles submitting, cancelling and the switch for the default scope.
 */
import type { ReactNode } from 'react';
import type { KbRootType } from '#shared/records/connectors';
import { BusyButton } from '../../controls/busy-button';
import { DropZoneBox } from '../../controls/drop-zone';
import { FlatSelect } from '../../controls/fields/flat-select';
import { showForm } from '../show-form';
import type { LocalDraft, ServiceDraft } from './connector-drafts';
import { DefaultSwitch } from './source-parts';

/**
 * What both forms need from their owner. The draft is replaced, not changed in place, so onChange
 * must store the object it gets.
 */
interface AddFormProps<Draft> {
  draft: Draft;
  onChange(draft: Draft): void;
  isSubmitting: boolean;
  onSubmit(): void;
  onCancel(): void;
}

interface LocalDataProps extends AddFormProps<LocalDraft> {
  /**
   * Tells the owner which kind of path to ask for. Nothing is returned to the form: a picked path
   * shows up only once it is in draft.rootPath.
   */
  onPick(mode: KbRootType): void;
  /**
   * Goes straight to the drop zone, which decides when to call it.
   */
  onMissingPaths(): void;
}

/** Connects a folder or a database on this computer. */
export function LocalDataConnectorForm({ onPick, onMissingPaths, ...form }: LocalDataProps) {
  // The two local handlers were taken out above, so what is left can be spread into the frame as
  // it is.
  const { draft, onChange } = form;
  // A drop uses the first path only: of two folders the second is ignored, and an empty list
  // clears the field. The path's label points to its input by id because buttons share the box, so
  // that id must be unique on the page.
  return (
    <AddForm
      {...form}
      title="挂载本地目录或 SQLite 数据库"
      note="纯只读访问，支持直接拖入文件夹或 .sqlite / .db 文件。"
      submit={form.isSubmitting ? '添加中…' : '添加并识别适配'}
    >
      <Input
        label="连接器名称（可选）"
        placeholder="例如：个人拆书 SQLite 库 / 设定资料仓"
        value={draft.name}
        onChange={(name) => onChange({ ...draft, name })}
        className="is-whole"
      />
      <div className="field is-whole">
        <label className="field-label" htmlFor="connector-path">
          本地路径
        </label>
        <DropZoneBox
          ariaLabel="拖入本地文件夹或 SQLite 数据库文件"
          className="path-drop"
          onDropPaths={([rootPath = '']) => onChange({ ...draft, rootPath })}
          onMissingPaths={onMissingPaths}
        >
          <input
            className="input"
            id="connector-path"
            placeholder="拖入或选择文件夹、.sqlite / .db 文件路径"
            spellCheck={false}
            value={draft.rootPath}
            onChange={(event) => onChange({ ...draft, rootPath: event.target.value })}
          />
          <button type="button" className="button" onClick={() => onPick('directory')}>
            选目录
          </button>
          <button type="button" className="button" onClick={() => onPick('sqlite-file')}>
            选数据库
          </button>
          <p>可直接将文件夹或 .sqlite / .db 文件拖入此框</p>
        </DropZoneBox>
      </div>
    </AddForm>
  );
}

/**
 * The choice decides which fields the form shows below it.
 */
const SVC_KIND_OPTIONS: { value: ServiceDraft['kind']; label: string }[] = [
  { value: 'mcp-http', label: 'MCP HTTP（远程或本机服务）' },
  { value: 'mcp-stdio', label: 'MCP stdio（本机只读子进程）' },
  { value: 'http-api', label: '只读 HTTP 接口（GET / POST）' },
];

/**
 * Shown for http-api only. With GET the field for the body template disappears, and serviceInput
 * leaves the template out as well.
 */
const HTTP_METHOD_OPTIONS: { value: ServiceDraft['method']; label: string }[] = [
  { value: 'POST', label: 'POST (JSON)' },
  { value: 'GET', label: 'GET (Query)' },
];

/** Connects a server that can search. */
export function ExternalServiceConnectorForm(form: AddFormProps<ServiceDraft>) {
  // Another kind only hides fields. A command typed for mcp-stdio is still in the draft after a
  // look at mcp-http, and serviceInput picks what the final kind needs.
  const { draft, onChange } = form;
  // Leaves the keys whose values are free text, so that a draft field fits the string value of an
  // input. A new field of another type has to be excluded here too.
  type TextField = Exclude<keyof ServiceDraft, 'kind' | 'method' | 'enabledByDefault'>;
  // Called as a function, not used as a component. A component defined in here would be a new type
  // on every render, and the input would be remounted and lose the focus at each keystroke.
  const input = (field: TextField, label: string, placeholder?: string, className?: string) => (
    <Input
      label={label}
      placeholder={placeholder}
      value={draft[field]}
      onChange={(text) => onChange({ ...draft, [field]: text })}
      isSecret={field === 'authToken'}
      className={className}
    />
  );
  // mcp-stdio asks for command, arguments and folder. The other two ask for address, header and
  // token; http-api adds method and parameter name, and with POST the body template.
  return (
    <AddForm
      {...form}
      title="连接外部 MCP Server 或 HTTP 检索接口"
      note="只读调用现有检索服务，访问令牌将加密保存于本机钥匙串。"
      submit={form.isSubmitting ? '连接中…' : '连接并识别适配'}
    >
      <div className="field">
        <span className="field-label">接入协议</span>
        <FlatSelect
          ariaLabel="接入协议"
          options={SVC_KIND_OPTIONS}
          value={draft.kind}
          onChange={(kind) => onChange({ ...draft, kind: kind as ServiceDraft['kind'] })}
        />
      </div>
      {input('name', '连接器名称（可选）', '例如：思源笔记知识库 / 本地向量检索')}
      {draft.kind === 'mcp-stdio' ? (
        <>
          {input('command', '启动命令', '例如：npx 或 uvx')}
          {input('args', '命令参数（空格分隔）', '例如：/path/to/server.js --readonly')}
          {input('cwd', '工作目录（可选）', '留空则使用系统主目录', 'is-whole')}
        </>
      ) : (
        <>
          {input(
            'endpointUrl',
            '服务地址（远程须 https://，本机支持 http://127.0.0.1）',
            '例如：http://127.0.0.1:3001/mcp 或 https://kb.example.com/search',
            'is-whole',
          )}
          {draft.kind === 'http-api' && (
            <>
              <div className="field">
                <span className="field-label">请求方式</span>
                <FlatSelect
                  ariaLabel="请求方式"
                  options={HTTP_METHOD_OPTIONS}
                  value={draft.method}
                  onChange={(method) => onChange({ ...draft, method: method as ServiceDraft['method'] })}
                />
              </div>
              {input('queryParamName', '检索参数名', 'query')}
              {draft.method === 'POST' &&
                input('bodyTemplateJson', 'POST 请求体模板（支持 {{query}} 占位符）', undefined, 'is-whole')}
            </>
          )}
          {input('authHeaderName', '鉴权请求头（可选）', 'Authorization')}
          {input('authToken', '访问令牌（可选，加密保存）', '留空表示无需鉴权')}
        </>
      )}
    </AddForm>
  );
}

interface FrameProps<Draft> extends AddFormProps<Draft> {
  title: string;
  note: string;
  /**
   * The button's text, not a handler. Callers change it while isSubmitting holds.
   */
  submit: string;
  children: ReactNode;
}

/**
 * Needs only enabledByDefault from a draft, which is why it fits both kinds. The spread in the
 * switch's handler keeps all other fields.
 */
function AddForm<Draft extends { enabledByDefault: boolean }>({ draft, ...form }: FrameProps<Draft>) {
  // showForm is one imported function, so React does not call the ref anew on each render, as it
  // would with an inline one.
  return (
    <form
      className="form is-above"
      ref={showForm}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        // Enter in a field submits as well, so a second submission is held back here and not left
        // to the button alone.
        if (!form.isSubmitting) form.onSubmit();
      }}
    >
      <header className="form-head">
        <h4>{form.title}</h4>
        <p>{form.note}</p>
      </header>
      {form.children}
      <footer className="form-foot">
        <DefaultSwitch
          checked={draft.enabledByDefault}
          onChange={(enabledByDefault) => form.onChange({ ...draft, enabledByDefault })}
        />
        <i className="is-aside" />
        <button type="button" className="button" onClick={form.onCancel}>
          取消
        </button>
        <BusyButton type="submit" className="button is-primary" busy={form.isSubmitting}>
          {form.submit}
        </BusyButton>
      </footer>
    </form>
  );
}

interface InputProps {
  label: string;
  placeholder?: string;
  value: string;
  /**
   * Gets the text, not the event.
   */
  onChange(text: string): void;
  isSecret?: boolean;
  className?: string;
}

/**
 * The spread carries only placeholder and value. className goes to the label around the input, and
 * the attributes after the spread would win over any of the same name.
 */
const Input = ({ label, isSecret, className = '', onChange, ...input }: InputProps) => (
  <label className={`field ${className}`}>
    <span className="field-label">{label}</span>
    <input
      {...input}
      className="input"
      type={isSecret ? 'password' : 'text'}
      autoComplete="off"
      spellCheck={false}
      onChange={(event) => onChange(event.target.value)}
    />
  </label>
);
