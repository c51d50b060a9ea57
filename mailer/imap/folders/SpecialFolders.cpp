#include "imap/folders/SpecialFolders.h"

#include <map>
#include <string_view>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "imap/folders/TreeSync.h"

namespace mailer::imap {

namespace {

// Separated by commas, in lower case. The most likely names come first.
constexpr struct {
    SpecialUse use;
    std::string_view names;
} kUsualNames[] = {
    {SpecialUse::Sent,
     "sent,sent items,sent messages,sent mail,sent-mail,"
     "gesendet,gesendete objekte,gesendete elemente,gesendete nachrichten,"
     "envoyés,éléments envoyés,messages envoyés,objets envoyés,"
     "enviados,elementos enviados,mensajes enviados,"
     "itens enviados,mensagens enviadas,enviadas,"
     "inviati,posta inviata,elementi inviati,messaggi inviati,"
     "verzonden,verzonden items,verzonden berichten,"
     "wysłane,elementy wysłane,odeslané,odeslaná pošta,odoslané,odoslaná pošta,"
     "skickat,skickade,skickade objekt,skickade meddelanden,sendt,sendt post,sendte elementer,lähetetyt,"
     "elküldött,elküldött elemek,trimise,elemente trimise,gönderilenler,gönderilmiş öğeler,απεσταλμένα,"
     "отправленные,отправленные элементы,надіслані,"
     "送信済み,送信済みアイテム,送信済みメール,已发送,已发送邮件,寄件備份,보낸편지함,보낸 편지함"},
    {SpecialUse::Trash,
     "trash,deleted items,deleted messages,deleted,"
     "papierkorb,gelöschte objekte,gelöschte elemente,gelöschte nachrichten,gelöscht,"
     "corbeille,éléments supprimés,messages supprimés,"
     "papelera,elementos eliminados,mensajes eliminados,eliminados,"
     "lixeira,lixo,itens excluídos,itens eliminados,"
     "cestino,posta eliminata,elementi eliminati,"
     "prullenbak,verwijderde items,"
     "kosz,elementy usunięte,koš,odstraněná pošta,kôš,odstránená pošta,"
     "papperskorgen,papperskorg,borttaget,borttagna objekt,papirkurv,slettet post,slettede "
     "elementer,roskakori,"
     "poistetut,kuka,törölt elemek,coș de gunoi,elemente șterse,çöp kutusu,silinmiş öğeler,κάδος "
     "απορριμμάτων,"
     "корзина,удаленные,удалённые,удаленные элементы,кошик,видалені,"
     "ごみ箱,ゴミ箱,削除済みアイテム,垃圾桶,已删除,已删除邮件,刪除的郵件,휴지통"},
    {SpecialUse::Drafts,
     "drafts,draft,entwürfe,brouillons,borradores,rascunhos,bozze,concepten,kopie robocze,wersje robocze,"
     "robocze,"
     "koncepty,rozepsané,utkast,kladder,luonnokset,piszkozatok,ciorne,taslaklar,πρόχειρα,черновики,чернетки,"
     "下書き,草稿,草稿箱,草稿夹,임시보관함,"
     "outbox,postausgang"},
    // Exchange keeps appointments as messages. A rule must not take them out of the calendar.
    {kCalendarUse,
     "calendar,kalender,calendrier,calendario,calendário,agenda,kalendarz,kalendář,kalenteri,календарь,"
     "予定表,日历"},
    {SpecialUse::Junk,
     "junk,spam,junk email,junk e-mail,junk mail,bulk,bulk mail,spamverdacht,junk-e-mail,unerwünscht,"
     "indésirables,courrier indésirable,correo no deseado,correo basura,lixo eletrônico,lixo eletrónico,"
     "posta indesiderata,ongewenste e-mail,ongewenste post,wiadomości-śmieci,niechciana poczta,"
     "nevyžádaná pošta,skräppost,uønsket mail,uønsket e-mail,søppelpost,roskaposti,levélszemét,önemsiz,"
     "gereksiz e-posta,ανεπιθύμητα,спам,нежелательная почта,迷惑メール,垃圾邮件,垃圾郵件,스팸메일함"},
};

}

UsualUse FindUsualUse(const std::string& rawName, const std::string& delimiter) {
    static const auto uses = [] {
        std::map<std::string, UsualUse, std::less<>> found;
        for (const auto& [use, names] : kUsualNames) {
            std::size_t rank = 0;
            for (const std::string_view name : Split(names, ','))
                found.emplace(FoldCase(name), UsualUse{use, rank++});
        }
        return found;
    }();
    const auto [parent, name] = SplitMailboxName(rawName, delimiter);
    if (!parent.empty() && !IsSameMailbox(parent, "INBOX")) return {};
    const auto usual = uses.find(FoldCase(name));
    return usual == uses.end() ? UsualUse() : usual->second;
}

}
