import { getGuid } from '../foundation/util/basics.ts';
import { encodeXmlAttributeValue, encodeXmlValue } from '../foundation/util/xml.ts';

function elementText(className: string, attributeLink: string | undefined, content: string): string {
  const link = attributeLink ? ` AttributeLink='${encodeXmlAttributeValue(attributeLink)}'` : '';
  return `<Style Class='${className}'${link}>${content}</Style>`;
}

/** How the records of a map layer are drawn: a style document, or the path of one on the data service. */
export class IStyle {
  /** The style file lives in the staging folder of the data service. */
  declare useStagingFolder: boolean;
  /** Changes with every update, so that images of an older state are not taken from a cache. */
  declare id: string;
  declare private value: string;
  declare private attributeLink: string;

  constructor() {
    this.value = '';
    this.attributeLink = '';
    this.useStagingFolder = false;
    this.update();
  }

  setStyleValue(value?: string): void {
    this.value = value as string;
  }

  getStyleValue(): string {
    return this.value;
  }

  /** A text that the data service gets along with the style. */
  setAttributeLink(value?: string): void {
    this.attributeLink = value as string;
  }

  getAttributeLink(): string {
    return this.attributeLink;
  }

  update(): void {
    this.id = getGuid();
  }

  styleValue(): string {
    return this.getStyleValue();
  }
}

/** A style that carries its document. */
export class SldBodyStyle extends IStyle {
  constructor(sldBody?: string, attributeLink?: string) {
    super();
    this.setStyleValue(sldBody);
    this.setAttributeLink(attributeLink);
  }

  getType(): 'body' {
    return 'body';
  }

  getClone(): SldBodyStyle {
    const copy = new SldBodyStyle(this.getStyleValue(), this.getAttributeLink());
    copy.useStagingFolder = this.useStagingFolder;
    return copy;
  }

  /** The document stands in the element as it is, but for its XML declaration, which is only allowed at the top. */
  toXml(): string {
    const body = (this.getStyleValue() ?? '').replace(/^\s*<\?xml[^>]*\?>\s*/, '');
    return elementText('Qel.Core.Drawing.SldBodyStyle', this.getAttributeLink(), body);
  }
}

/** A style that names its document on the data service. */
export class SldStyle extends IStyle {
  declare private styleName: string | undefined;

  constructor(sldPath?: string, attributeLink?: string) {
    super();
    this.setStyleValue(sldPath);
    this.setAttributeLink(attributeLink);
  }

  getType(): 'path' {
    return 'path';
  }

  /** Sets path and name together; without a name the former one is gone. */
  override setStyleValue(path?: string, name?: string): void {
    super.setStyleValue(path);
    this.styleName = name;
  }

  getStyleName(): string | undefined {
    return this.styleName;
  }

  getClone(): SldStyle {
    const copy = new SldStyle(this.getStyleValue(), this.getAttributeLink());
    copy.setStyleValue(this.getStyleValue(), this.getStyleName());
    copy.useStagingFolder = this.useStagingFolder;
    return copy;
  }

  getSldPath(): string {
    return this.getStyleValue();
  }

  toXml(): string {
    const content = encodeXmlValue(this.getStyleName() || (this.getStyleValue() ?? ''));
    return elementText('Qel.Core.Drawing.SldStyle', this.getAttributeLink(), content);
  }
}
