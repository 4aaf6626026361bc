import '../../views/panel.css';
import './details.css';
import { cloneElement, type VNode } from 'preact';
import { connected } from '../../../foundation/store/connected.tsx';
import { memo } from '../../../foundation/store/memo.tsx';
import { useFocus } from '../../views/focus.ts';
import { popDetailsPage } from './actions.ts';
import { DETAILS_BRANCH, type DetailsPage, type DetailsState } from './reducer.ts';

interface Host {
  /** Whether the pages lie on each other, as on a phone; otherwise there is one, which the next replaces. */
  isSmall?: boolean;
  /** Drawn in every page, with the fields of its record. */
  children?: VNode<any>;
}

interface DetailsProps extends Host, Partial<DetailsState> {
  popDetails(): void;
}

/** What a page is known by among its siblings. */
const keyOf = ({ pageKey, id, placeholder }: DetailsPage) => pageKey ?? id ?? placeholder;

interface PageProps {
  page: DetailsPage;
  contents?: VNode<any>;
  popDetails(): void;
}

/** A page of the stack. It comes from the right when it is opened. */
const StackedPage = memo(function StackedPage({ page, contents, popDetails }: PageProps) {
  const { id, title, placeholder, domId, isOpen } = page;
  return (
    <div
      ref={useFocus<HTMLDivElement>(!isOpen, popDetails)}
      tabIndex={-1}
      class={isOpen ? 'panel on-right stack-4' : 'panel on-right stack-4 is-collapsed'}
      role="dialog"
      aria-label={title || undefined}
      aria-hidden={isOpen ? 'false' : 'true'}
    >
      <header class="title-block details-head">
        <button type="button" class="details-back" onClick={popDetails}>
          <i class="fa fa-chevron-left" aria-hidden="true" />
          Back
        </button>
      </header>
      <div class="panel-body">
        <div id={placeholder} />
        {id && domId && contents && <div id={id}>{cloneElement(contents, page)}</div>}
      </div>
    </div>
  );
});

/** Pages with details: a stack on a small screen, one beside the map on a large one. */
export function Details({ detailsPages = [], pageCount = 0, isSmall, children, popDetails }: DetailsProps) {
  if (isSmall) {
    return detailsPages.map((page) => (
      <StackedPage key={keyOf(page)} page={page} contents={children} popDetails={popDetails} />
    ));
  }
  return (
    <section id="left-details-section" class={`details-section ${pageCount}`}>
      {detailsPages.map((page) => (
        <div key={keyOf(page)} id={page.id}>
          {page.domId && children && cloneElement(children, page)}
        </div>
      ))}
    </section>
  );
}

export const DetailsContainer = connected<Host>(Details, DETAILS_BRANCH, (dispatch) => ({
  popDetails: () => dispatch(popDetailsPage()),
}));
