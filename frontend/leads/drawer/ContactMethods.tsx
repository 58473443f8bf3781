/*
 * Shows how to reach a company or a person, starting from a flat list of channels.
 * `contactMethodsOf` first sorts the channels into groups, and `ContactMethods` draws them:
 * emails, phones and websites as rows that can be expanded, profiles as a line of icon buttons.
 * Grouping is separate from drawing, so a caller can look at the groups before it draws them.
 */
import facebook from "bootstrap-icons/icons/facebook.svg";
import instagram from "bootstrap-icons/icons/instagram.svg";
import linkedin from "bootstrap-icons/icons/linkedin.svg";
import pinterest from "bootstrap-icons/icons/pinterest.svg";
import tiktok from "bootstrap-icons/icons/tiktok.svg";
import twitter from "bootstrap-icons/icons/twitter-x.svg";
import youtube from "bootstrap-icons/icons/youtube.svg";
import { Globe } from "lucide-react";
import { type ReactNode, useState } from "react";
import { httpUrl } from "../../../shared/leads/keys.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { leadTexts } from "../../shell/i18n/texts/leads.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { VendorMark } from "../../shell/ui/VendorMark.tsx";
import { withCount } from "../vocabulary.ts";
import {
  type Channel,
  mailtoHref,
  openLeadUrl,
  PHONE_KINDS,
  PROFILE_KINDS,
  socialHref,
  uniqueChannels,
} from "./links.ts";
import { Fact, WebLink } from "./pieces.tsx";

/**
 * The keys are the import names, and a mark is found only if its key equals the channel's
 * `namespace`: the X logo is thus listed under `twitter`. A `Map` also finds nothing for a name
 * like `constructor`, which a plain object would inherit.
 */
const BRAND_MARKS = new Map(
  Object.entries({ facebook, instagram, linkedin, pinterest, tiktok, twitter, youtube }),
);

/**
 * Follows the return value of `contactMethodsOf`, so a new group needs no second declaration.
 */
type Methods = ReturnType<typeof contactMethodsOf>;

export function contactMethodsOf(channels: Channel[]) {
  // Both kinds go into one list, so the test for more than one website counts them together.
  const websites = uniqueChannels(channels, ["website", "domain"]);
  return {
    emails: uniqueChannels(channels, ["email"]),
    phones: uniqueChannels(channels, PHONE_KINDS),
    // If there is only one website, the head of the drawer already shows it.
    websites: websites.length > 1 ? websites : [],
    profiles: uniqueChannels(channels, PROFILE_KINDS),
  };
}

/** The ways to reach a company, or a person. For a person the labels are `narrow`. */
export function ContactMethods({ methods, narrow }: { methods: Methods; narrow?: boolean }) {
  const { common } = useTexts(leadTexts);
  return (
    <>
      <ExpandableContactRow label={common.email} items={methods.emails} narrow={narrow}>
        {(address) => (
          <a href={mailtoHref(address)} className="text-accent hover:underline">
            {address}
          </a>
        )}
      </ExpandableContactRow>
      <ExpandableContactRow label={common.phone} items={methods.phones} narrow={narrow}>
        {(number) => number}
      </ExpandableContactRow>
      <ExpandableContactRow label={common.website} items={methods.websites} narrow={narrow}>
        {(site) => <WebLink href={httpUrl(site)}>{site}</WebLink>}
      </ExpandableContactRow>
      <Fact label={common.social} narrow={narrow}>
        {methods.profiles.length > 0 && <SocialLinks channels={methods.profiles} />}
      </Fact>
    </>
  );
}

interface ExpandableContactRowProps {
  label: string;
  items: Channel[];
  narrow?: boolean;
  /**
   * Draws one value; called for each visible item, so just once while the row is collapsed.
   */
  children: (value: string) => ReactNode;
}

function ExpandableContactRow({ label, items, narrow, children }: ExpandableContactRowProps) {
  const { drawer } = useTexts(leadTexts);
  // Stands before the early return because React needs the same hooks on each render, also when
  // `items` turns empty.
  const [isExpanded, setExpanded] = useState(false);
  if (items.length === 0) return null;
  // With 3 items, the collapsed row shows the first and a button that is given the total of 3, not
  // the 2 hidden ones; a single item gets no button. The values serve as keys, so they must be
  // unique within `items`.
  return (
    <Fact label={label} narrow={narrow}>
      {(isExpanded ? items : items.slice(0, 1)).map(({ value }) => (
        <span key={value}>{children(value)}</span>
      ))}
      {items.length > 1 && (
        <button
          type="button"
          aria-expanded={isExpanded}
          className="text-muted text-note hover:text-primary"
          onClick={() => setExpanded(!isExpanded)}
        >
          {isExpanded ? drawer.collapse : withCount(drawer.expandAll, items.length)}
        </button>
      )}
    </Fact>
  );
}

function SocialLinks({ channels }: { channels: Channel[] }) {
  const { drawer } = useTexts(leadTexts);
  return (
    <span className="flex flex-wrap gap-1.5">
      {channels.map((channel) => {
        // A platform without a mark in the map still gets a button, with a globe in place of its
        // logo.
        const shape = BRAND_MARKS.get(channel.namespace);
        return (
          <IconButton
            key={socialHref(channel)}
            label={format(drawer.openInBrowser, { brand: channel.namespace })}
            variant="outline"
            size="icon-xs"
            onClick={() =>
              openLeadUrl(socialHref(channel) ?? "").catch((error) => showFailure(drawer.openFailed, error))
            }
          >
            {shape ? <VendorMark icon={{ shape }} className="size-3.5" /> : <Globe size={14} />}
          </IconButton>
        );
      })}
    </span>
  );
}
