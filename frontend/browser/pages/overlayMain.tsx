/*
 * Mounts the chat overlay's app as a page of its own.
 */
import { BrowserChatOverlayApp } from "../overlay/BrowserChatOverlayApp.tsx";
import { mountPage } from "./mountPage.tsx";

mountPage(<BrowserChatOverlayApp />);
